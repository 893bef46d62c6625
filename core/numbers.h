// Small calculations whose rounding and limits several settings share.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>

// From y0 at x0 to y1 at x1, and no further.
inline float ko_qv_map_clamped_linear(float x0, float x1, float y0, float y1, float x) {
    const float within = std::min(std::max(x0, x), x1);
    return std::min(std::max(y0, (y1 - y0) * (within - x0) / (x1 - x0) + y0), y1);
}

// The same with equal factors for equal steps.
inline float ko_qv_map_clamped_log(float x0, float x1, float y0, float y1, float x) {
    return std::pow(10.0f, ko_qv_map_clamped_linear(x0, x1, std::log10(y0), std::log10(y1), x));
}

// Rounds numbers from 0 to 2^31 to the nearest one, halves to even.
inline int to_nearest_even(double value) {
    constexpr double bias = 6755399441055744.0;   // 1.5 * 2^52
    return static_cast<int>((value + bias) - bias);
}

// Rounds up to a multiple.
template <class Int> constexpr Int round_up(Int value, int multiple) {
    return (value + multiple - 1) / multiple * multiple;
}

// value / 2^bits, where there is at least one, to the nearest number, halves to even. Formulas that devices
// share take core/rounding.clh.
template <class Number> constexpr Number rounded_shift(Number value, int bits) {
    return static_cast<Number>(value + ((Number{1} << (bits - 1)) - 1) + ((value >> bits) & 1)) >> bits;
}
template <int bits, class Number> constexpr Number rounded(Number value) {
    return rounded_shift(value, bits);
}
inline int64_t ko_qv_round_shift(int64_t value, int shift) {
    return shift ? rounded_shift(value, shift) : value;
}
