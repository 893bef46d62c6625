// Between full-range YCbCr and RGB, for the frames that hosts have converted, and for dumps. The engines have
// conversions of their own, in blocks.clh. Each has its constants and its rounding, on which callers rely.
// Colour of half the size is the mean of 2 x 2 pixels, and serves 2 x 2 pixels.
#pragma once
#include "core/view.h"

// Y, U and V, or R, G and B. U and V are 0 where there is no colour.
using Pixel = std::array<int, 3>;

// For hosts, by matrices with 12 fraction bits, row by row. White has a luma of 257 before it is clamped.
inline constexpr int16_t to_yuv_for_hosts[] = {1255, 2404, 467, -692, -1356, 2044, 2044, -1712, -333};
void rgb_to_yuv(const View<const uint8_t>& rgb, const View<uint8_t>& yuv,
                const int16_t (&matrix)[9] = to_yuv_for_hosts);
void yuv_to_rgb(const View<const uint8_t>& yuv, const View<uint8_t>& rgb);
Pixel ko_qv_yuv_to_rgb_q12(int y, int u, int v);

// By a matrix with `shift` fraction bits. The result has 16 bits. With a first column of exactly 1 the first
// sample is added after the rounding.
Pixel ko_qv_apply_color_matrix(const int16_t (&matrix)[9], int shift, const Pixel& pixel);

// As the image-processing unit converts, for dumps
void ko_qv_yuv420_to_rgb(const View<const uint8_t>& yuv, const View<uint8_t>& rgb);
