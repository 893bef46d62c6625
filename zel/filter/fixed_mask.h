// Small masks with fixed numbers: derivatives, smoothing and sharpening, for any type of sample and any
// number of channels. These are plain loops, for what the camera doesn't use. Pointers and sizes are the
// caller's to check.
#pragma once
#include "zel/filter/window.h"

namespace zel {

// Lies on the samples as it is written, top row first.
struct FixedMask {
    int side, divisor;
    int32_t taps[25];
};

template <int side>
constexpr FixedMask product(const int (&column)[side], const int (&row)[side], int divisor = 1) {
    FixedMask mask{side, divisor, {}};
    for (int i = 0; i < side * side; ++i) mask.taps[i] = column[i / side] * row[i % side];
    return mask;
}
constexpr FixedMask centred(int side, int centre, int others, int divisor = 1) {
    FixedMask mask{side, divisor, {}};
    for (int i = 0; i < side * side; ++i) mask.taps[i] = i == side * side / 2 ? centre : others;
    return mask;
}

// Derivatives take left minus right, Scharr's right minus left, and all of them below minus above.
// clang-format off
inline constexpr FixedMask
    sobel_x           = product({1, 2, 1}, {1, 0, -1}),
    sobel_x_reversed  = product({1, 2, 1}, {-1, 0, 1}),
    sobel_y           = product({-1, 0, 1}, {1, 2, 1}),
    prewitt_x         = product({1, 1, 1}, {1, 0, -1}),
    prewitt_y         = product({-1, 0, 1}, {1, 1, 1}),
    scharr_x          = product({3, 10, 3}, {-1, 0, 1}),
    scharr_x_reversed = product({3, 10, 3}, {1, 0, -1}),
    scharr_y          = product({-1, 0, 1}, {3, 10, 3}),
    second_x_3x3      = product({1, 2, 1}, {1, -2, 1}),
    second_y_3x3      = product({1, -2, 1}, {1, 2, 1}),
    high_pass_3x3     = centred(3, 8, -1),
    sharpen_3x3       = centred(3, 16, -1, 8),
    gauss_3x3         = product({1, 2, 1}, {1, 2, 1}, 16),
    low_pass_3x3      = centred(3, 1, 1, 9),
    first_x_5x5       = product({1, 4, 6, 4, 1}, {1, 2, 0, -2, -1}),
    first_y_5x5       = product({-1, -2, 0, 2, 1}, {1, 4, 6, 4, 1}),
    second_x_5x5      = product({1, 4, 6, 4, 1}, {1, 0, -2, 0, 1}),
    second_y_5x5      = product({1, 0, -2, 0, 1}, {1, 4, 6, 4, 1}),
    mixed_5x5         = product({-1, -2, 0, 2, 1}, {1, 2, 0, -2, -1}),
    laplace_5x5       = {5, 1, {-1, -3, -4, -3, -1,
                                -3,  0,  6,  0, -3,
                                -4,  6, 20,  6, -4,
                                -3,  0,  6,  0, -3,
                                -1, -3, -4, -3, -1}},
    gauss_5x5         = {5, 571, { 2,  7,  12,  7,  2,
                                   7, 31,  52, 31,  7,
                                  12, 52, 127, 52, 12,
                                   7, 31,  52, 31,  7,
                                   2,  7,  12,  7,  2}},
    high_pass_5x5     = centred(5, 24, -1),
    low_pass_5x5      = centred(5, 1, 1, 25);
// clang-format on

// Integers are summed exactly and rounded once. Samples under a tap of 0 aren't read.
template <class Source, class Destination> ZelStatus filter_fixed(const Planes<Source, Destination>& planes,
                                                                  const FixedMask& mask, int channels = 1,
                                                                  bool keep_fourth = false) {
    const int centre = mask.side / 2;
    // Kernels run backwards, and so do the steps here.
    Window<int32_t> window(mask.taps, {mask.side, mask.side}, {centre, centre}, -planes.src_step,
                           -channels * int64_t{sizeof(Source)});
    if (!window.taps) return zelStsMemAllocErr;
    const auto is_zero = [](const Tap<int32_t>& tap) { return tap.value == 0; };
    window.count = std::remove_if(window.begin(), window.end(), is_zero) - window.begin();
    const auto result = [&](const Source* at) {
        if constexpr (std::is_floating_point_v<Destination>)
            return static_cast<Destination>(window.template sum<double>(at)) * (1.0f / mask.divisor);
        else
            return quotient<Destination>(window.template sum<int64_t>(at), mask.divisor);
    };
    for_each_sample(planes, result, channels, keep_fourth);
    return zelStsNoErr;
}
}
