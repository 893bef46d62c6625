#include <cmath>

#include "tests/support/every_level.h"
#include "zel/core/mxcsr.h"
#include "zel/vector/operations.h"

TEST_P(EveryLevel, VectorsBecomeIntegersRoundedAsAskedWhateverTheCallerHasSet) {
    const double values[] = {0,
                             0.5,
                             1.5,
                             2.5,
                             -0.5,
                             -1.5,
                             0.49999997,
                             0.49999999999999994,
                             8388609,
                             2147483646.5,
                             2147483647.6,
                             -2147483647.5,
                             -2147483648.6,
                             1e300,
                             -1e300,
                             INFINITY,
                             -INFINITY};
    const uint32_t before = zelSetMxcsrMasked(zelMxcsrTowardZero, zelMxcsrRounding), callers = zelGetMxcsr();
    for (double value : values)
        for (int scale : {-2000, -40, -31, -1, 0, 1, 2, 31, 40, 990, 1074, 2000})
            for (int mode : {0, 1, 2, -1}) {
                const float single = static_cast<float>(value);
                int from_double, from_single;
                zelVecConvert_64f32s_sfs(&value, &from_double, 1, ZelRoundMode(mode), scale);
                zelVecConvert_32f32s_sfs(&single, &from_single, 1, ZelRoundMode(mode), scale);
                ASSERT_EQ(zelGetMxcsr() & zelMxcsrRounding, callers & zelMxcsrRounding);
                zelSetMxcsr(before);
                const auto expected = [&](double source) {
                    const double exact = std::ldexp(source, -scale);
                    const double rounded = mode == 0   ? std::trunc(exact)
                                           : mode == 1 ? std::nearbyint(exact)
                                                       : std::trunc(exact + std::copysign(0.5, exact));
                    return static_cast<int>(std::clamp(rounded, -2147483648.0, 2147483647.0));
                };
                EXPECT_EQ(from_double, expected(value)) << value << " scale " << scale << " mode " << mode;
                EXPECT_EQ(from_single, expected(single)) << single << " scale " << scale << " mode " << mode;
                zelSetMxcsr(callers);
            }
    zelSetMxcsr(before);
}

TEST_P(EveryLevel, WhatANanBecomesDependsOnTheLevel) {
    constexpr int L = INT32_MIN, H = INT32_MAX;
    const int from_double[] = {L, 0, 0, 0, 0, L, L};
    const int from_single[] = {L, 0, 0, 0, 0, 0, H}, from_negative_single[] = {L, 0, L, L, 0, 0, L};
    const int level = GetParam();
    const double doubles[] = {std::copysign(NAN, 1), std::copysign(NAN, -1)};
    const float singles[] = {std::copysign(NAN, 1.f), std::copysign(NAN, -1.f)};
    int found[2];
    for (int mode : {0, 1}) {
        zelVecConvert_64f32s_sfs(doubles, found, 2, ZelRoundMode(mode), mode);
        EXPECT_EQ(found[0], from_double[level]);
        EXPECT_EQ(found[1], from_double[level]);
        zelVecConvert_32f32s_sfs(singles, found, 2, ZelRoundMode(mode), mode);
        EXPECT_EQ(found[0], from_single[level]);
        EXPECT_EQ(found[1], from_negative_single[level]);
    }
    zelVecConvert_64f32s_sfs(doubles, found, 2, zelRoundHalfAway, 3);
    EXPECT_EQ(found[0], level ? H : L);
    EXPECT_EQ(found[1], level ? H : L);
    zelVecConvert_32f32s_sfs(singles, found, 2, zelRoundHalfAway, 3);
    EXPECT_EQ(found[0], level ? H : L);
    EXPECT_EQ(found[1], L);
}
