#pragma once
#include <algorithm>
#include <cmath>

#include "tests/support/pixel_case.h"
#include "zel/image/arith/operations.h"

// The exact value times 2^-scale, to the nearest number, halves to even, within the type's range.
template <class Sample> Sample scaled(double exact, int scale) {
    const double rounded = std::nearbyint(std::ldexp(exact, -std::clamp(scale, -99, 99)));
    return static_cast<Sample>(
        std::clamp<double>(rounded, std::numeric_limits<Sample>::min(), std::numeric_limits<Sample>::max()));
}

inline const TwoSourcesCase<int16_t> cases_16s[] = {
    {"Sub_16s", with(zelImgSub_16s_c1_sfs, 0), [](int a, int b) { return scaled<int16_t>(b - a, 0); }},
    {"Sub_16s by 2", with(zelImgSub_16s_c1_sfs, 1), [](int a, int b) { return scaled<int16_t>(b - a, 1); }},
    {"Sub_16s by 64", with(zelImgSub_16s_c1_sfs, 6), [](int a, int b) { return scaled<int16_t>(b - a, 6); }},
    {"Sub_16s times 4", with(zelImgSub_16s_c1_sfs, -2),
     [](int a, int b) { return scaled<int16_t>(b - a, -2); }},
};
inline const TwoSourcesCase<uint16_t> cases_16u[] = {
    {"AbsDiff_16u", zelImgAbsDiff_16u_c1, [](int a, int b) { return std::abs(a - b); }},
};
inline const TwoSourcesCase<float> cases_32f[] = {
    {"Mul_32f", zelImgMul_32f_c1, [](float a, float b) { return a * b; }},
};
