// Mixes two pictures by one weight for all of their samples.
#pragma once
#include "core/view.h"

// `picture` keeps `share` of 255. The rest is that of `other`, which lies in other memory.
void mix(Plane<const uint8_t> other, int share, Plane<uint8_t> picture);
