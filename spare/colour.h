// Other ways from RGB to full-range YCbCr than core/colour.h has
#pragma once
#include "core/colour.h"

Pixel ko_qv_rgb_to_yuv_q12(int r, int g, int b);   // a pixel, as rgb_to_yuv converts it for hosts

// Pictures, as the image-processing unit converts them
void ko_qv_convert_planes(const View<const uint8_t>& rgb, const View<uint8_t>& yuv);
