// The guided filter that smooths a plane by one epsilon for all of it, with roundings of its own.
#pragma once
#include "core/view.h"

// A line for each 2x2 samples, by the first samples of 3x3 such blocks. The epsilon is in squared levels, up
// to 65535. The planes are distinct, and have at least 2x2 samples.
void ko_qv_guided_filter_sfnr_sse(int epsilon, Plane<const uint8_t> src, Plane<uint8_t> dst);
