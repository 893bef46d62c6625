// Pictures of one layout or size from those of another.
#pragma once
#include "core/view.h"

void copy(Plane<const uint8_t> src, Plane<uint8_t> dst);
void copy(Nv12<const uint8_t> src, Nv12<uint8_t> dst);

// Each pixel is the one of the source that lies nearest.
void scale_nearest(Nv12<const uint8_t> src, Nv12<uint8_t> dst);
void scale_linear(Nv12<const uint8_t> src, Nv12<uint8_t> dst);
