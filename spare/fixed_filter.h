// The guided filter that smooths a plane by one epsilon for all of it, with roundings of its own.
#pragma once
#include "engines/enhance/guided_filter.h"

// A line for each 2x2 samples, by the first samples of 3x3 such blocks: it takes a scale and a radius of 1
// alone, no means of lines, and no detail put back. The epsilon goes up to 65535. The planes are distinct,
// and have at least 2x2 samples.
void ko_qv_guided_filter_sfnr_sse(const GuidedFilterParams& params, Plane<const uint8_t> src,
                                  Plane<uint8_t> dst);
