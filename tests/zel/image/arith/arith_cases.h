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

// A division by 0 is told by a warning.
template <class Operation> auto without_warning(const Operation& operation) {
    return [operation](auto... arguments) {
        const ZelStatus status = operation(arguments...);
        return status == zelStsDivByZero ? zelStsNoErr : status;
    };
}

inline const TwoSourcesCase<int16_t> cases_16s[] = {
    {"Add_16s", with(zelImgAdd_16s_c1_sfs, 0), [](int a, int b) { return scaled<int16_t>(a + b, 0); }},
    {"Add_16s by 4", with(zelImgAdd_16s_c1_sfs, 2), [](int a, int b) { return scaled<int16_t>(a + b, 2); }},
    {"Sub_16s", with(zelImgSub_16s_c1_sfs, 0), [](int a, int b) { return scaled<int16_t>(b - a, 0); }},
    {"Sub_16s by 64", with(zelImgSub_16s_c1_sfs, 6), [](int a, int b) { return scaled<int16_t>(b - a, 6); }},
    {"Sub_16s times 4", with(zelImgSub_16s_c1_sfs, -2),
     [](int a, int b) { return scaled<int16_t>(b - a, -2); }},
    {"Mul_16s by 4096", with(zelImgMul_16s_c1_sfs, 12),
     [](int a, int b) { return scaled<int16_t>(a * b, 12); }},
};
inline const TwoSourcesCase<uint16_t> cases_16u[] = {
    {"Add_16u", with(zelImgAdd_16u_c1_sfs, 0), [](int a, int b) { return scaled<uint16_t>(a + b, 0); }},
    {"Sub_16u", with(zelImgSub_16u_c1_sfs, 0), [](int a, int b) { return scaled<uint16_t>(b - a, 0); }},
    {"Mul_16u", with(zelImgMul_16u_c1_sfs, 0), [](double a, double b) { return scaled<uint16_t>(a * b, 0); }},
    {"Mul_16u by 2^15", with(zelImgMul_16u_c1_sfs, 15),
     [](double a, double b) { return scaled<uint16_t>(a * b, 15); }},
    {"Mul_16u by 2^20", with(zelImgMul_16u_c1_sfs, 20),
     [](double a, double b) { return scaled<uint16_t>(a * b, 20); }},
    {"Div_16u times 2^15", without_warning(with(zelImgDiv_16u_c1_sfs, -15)),
     [](double a, double b) { return b == 0 ? 0 : scaled<uint16_t>(b / a, -15); }},
    {"AbsDiff_16u", zelImgAbsDiff_16u_c1, [](int a, int b) { return std::abs(a - b); }},
};
inline const TwoSourcesCase<uint8_t> cases_8u[] = {
    {"Sub_8u", with(zelImgSub_8u_c1_sfs, 0), [](int a, int b) { return scaled<uint8_t>(b - a, 0); }},
    {"Mul_8u by 256", with(zelImgMul_8u_c1_sfs, 8), [](int a, int b) { return scaled<uint8_t>(a * b, 8); }},
    {"AbsDiff_8u", zelImgAbsDiff_8u_c1, [](int a, int b) { return std::abs(a - b); }},
};
inline const TwoSourcesCase<float> cases_32f[] = {
    {"Mul_32f", zelImgMul_32f_c1, [](float a, float b) { return a * b; }},
    {"Div_32f", zelImgDiv_32f_c1, [](float a, float b) { return b / a; }},
    {"AbsDiff_32f", zelImgAbsDiff_32f_c1, [](float a, float b) { return std::abs(a - b); }},
};

inline const OneSourceCase<int16_t> one_source_16s[] = {
    {"AddC_16s", with_constant(zelImgAddC_16s_c1_sfs, int16_t{-900}, 0),
     [](int a) { return scaled<int16_t>(a - 900, 0); }},
    {"SubC_16s", with_constant(zelImgSubC_16s_c1_sfs, int16_t{128}, 0),
     [](int a) { return scaled<int16_t>(a - 128, 0); }},
    {"MulC_16s by 16", with_constant(zelImgMulC_16s_c1_sfs, int16_t{-27}, 4),
     [](int a) { return scaled<int16_t>(a * -27, 4); }},
    {"Sqr_16s by 2^15", with(zelImgSqr_16s_c1_sfs, 15), [](int a) { return scaled<int16_t>(a * a, 15); }},
    {"Exp_16s times 2^13", with(zelImgExp_16s_c1_sfs, -13),
     [](int a) { return int(std::min(std::floor(std::exp(a) * 8192 + 0.5), 32767.0)); }},
    {"Abs_16s", zelImgAbs_16s_c1, [](int a) { return std::min(std::abs(a), 32767); }},
};
inline const OneSourceCase<uint16_t> one_source_16u[] = {
    {"AddC_16u", with_constant(zelImgAddC_16u_c1_sfs, uint16_t{900}, 0),
     [](int a) { return scaled<uint16_t>(a + 900, 0); }},
    {"MulC_16u by 4096", with_constant(zelImgMulC_16u_c1_sfs, uint16_t{60000}, 12),
     [](double a) { return scaled<uint16_t>(a * 60000, 12); }},
    {"Sqr_16u by 2^16", with(zelImgSqr_16u_c1_sfs, 16), [](double a) { return scaled<uint16_t>(a * a, 16); }},
    {"Sqrt_16u times 4096", with(zelImgSqrt_16u_c1_sfs, -12),
     [](int a) { return scaled<uint16_t>(std::sqrt(a), -12); }},
    {"AbsDiffC_16u", with(zelImgAbsDiffC_16u_c1, 255), [](int a) { return std::abs(a - 255); }},
};
inline const OneSourceCase<uint8_t> one_source_8u[] = {
    {"MulC_8u by 16", with_constant(zelImgMulC_8u_c1_sfs, uint8_t{11}, 4),
     [](int a) { return scaled<uint8_t>(a * 11, 4); }},
    {"AbsDiffC_8u", with(zelImgAbsDiffC_8u_c1, 300), [](int a) { return 255 - a; }},
};
inline const OneSourceCase<int32_t> one_source_32s[] = {
    {"Abs_32s", zelImgAbs_32s_c1, [](int a) { return a == INT32_MIN ? INT32_MAX : std::abs(a); }},
};
inline const OneSourceCase<float> one_source_32f[] = {
    {"Sqr_32f", zelImgSqr_32f_c1, [](float a) { return a * a; }},
    {"AddC_32f", with_constant(zelImgAddC_32f_c1, 0.1f), [](float a) { return a + 0.1f; }},
    {"MulC_32f", with_constant(zelImgMulC_32f_c1, 0.1f), [](float a) { return a * 0.1f; }},
    {"DivC_32f", with_constant(zelImgDivC_32f_c1, 3.f), [](float a) { return a * (1 / 3.f); }},
    {"AbsDiffC_32f", with(zelImgAbsDiffC_32f_c1, 0.1f), [](float a) { return std::abs(a - 0.1f); }},
    {"Abs_32f", zelImgAbs_32f_c1, [](float a) { return std::abs(a); }},
};
inline const OneSourceCase<double> one_source_64f[] = {
    {"Abs_64f", zelImgAbs_64f_c1, [](double a) { return std::abs(a); }},
};
