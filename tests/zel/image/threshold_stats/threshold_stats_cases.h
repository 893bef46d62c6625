#pragma once
#include <algorithm>

#include "tests/support/pixel_case.h"
#include "zel/image/threshold_stats/operations.h"

inline const OneSourceCase<uint16_t> thresholds_16u[] = {
    {"ThresholdGT_16u", with(zelImgThresholdGT_16u_c1, uint16_t{40000}),
     [](int a) { return std::min(a, 40000); }},
    {"ThresholdGTVal_16u", with(zelImgThresholdGTVal_16u_c1, uint16_t{40000}, uint16_t{7}),
     [](int a) { return a > 40000 ? 7 : a; }},
    {"ThresholdLTVal_16u", with(zelImgThresholdLTVal_16u_c1, uint16_t{40000}, uint16_t{7}),
     [](int a) { return a < 40000 ? 7 : a; }},
    {"ThresholdLTValGTVal_16u",
     with(zelImgThresholdLTValGTVal_16u_c1, uint16_t{9000}, uint16_t{7}, uint16_t{40000}, uint16_t{1}),
     [](int a) { return a < 9000    ? 7
                        : a > 40000 ? 1
                                    : a; }},
};
inline const OneSourceCase<int16_t> thresholds_16s[] = {
    {"ThresholdGT_16s", with(zelImgThresholdGT_16s_c1, int16_t{8191}),
     [](int a) { return std::min(a, 8191); }},
    {"ThresholdLT_16s", with(zelImgThresholdLT_16s_c1, int16_t{-8192}),
     [](int a) { return std::max(a, -8192); }},
    {"ThresholdLTValGTVal_16s",
     with(zelImgThresholdLTValGTVal_16s_c1, int16_t{-5}, int16_t{1}, int16_t{5}, int16_t{2}),
     [](int a) { return a < -5  ? 1
                        : a > 5 ? 2
                                : a; }},
};
inline const OneSourceCase<float> thresholds_32f[] = {
    {"ThresholdLTValGTVal_32f", with(zelImgThresholdLTValGTVal_32f_c1, 0.f, -1.f, 0.f, 1.f),
     [](float a) { return a < 0   ? -1
                          : a > 0 ? 1
                                  : a; }},
};
inline const OneSourceCase<uint8_t> comparisons[] = {
    {"CompareC_8u", with_constant(zelImgCompareC_8u_c1, uint8_t{100}, zelCmpGreater),
     [](int a) { return a > 100 ? 255 : 0; }},
};
