// Between full-range YCbCr and RGB, for the frames that hosts have converted, and for dumps. The engines have
// conversions of their own, in blocks.h. Each has its constants and its rounding, on which callers rely.
// Colour of half the size is the mean of 2 x 2 pixels, and serves 2 x 2 pixels.
#pragma once
#include "core/view.h"

// Y, U and V, or R, G and B. U and V are 0 where there is no colour.
using Pixel = std::array<int, 3>;

// For hosts, with 12 fraction bits. White has a luma of 257 before it is clamped.
Pixel ko_qv_yuv_to_rgb_q12(int y, int u, int v);
Pixel ko_qv_rgb_to_yuv_q12(int r, int g, int b);
void yuv_to_rgb(const View<const uint8_t>& yuv, const View<uint8_t>& rgb);
void rgb_to_yuv(const View<const uint8_t>& rgb, const View<uint8_t>& yuv);

// By a matrix with `shift` fraction bits, row by row. The result has 16 bits. With a first column of exactly
// 1 the first sample is added after the rounding.
Pixel ko_qv_apply_color_matrix(const int16_t (&matrix)[9], int shift, const Pixel& pixel);

// As the image-processing unit converts. Dumps take the second one, no pipeline the first.
void ko_qv_convert_planes(const View<const uint8_t>& rgb, const View<uint8_t>& yuv);
void ko_qv_yuv420_to_rgb(const View<const uint8_t>& yuv, const View<uint8_t>& rgb);
