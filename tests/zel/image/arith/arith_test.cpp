#include "tests/support/every_level.h"
#include "tests/zel/image/arith/arith_cases.h"

TEST_P(EveryLevel, ImageArithmeticFollowsTheFormula) {
    for (const auto& c : cases_16s) expect_formula(c);
    for (const auto& c : cases_16u) expect_formula(c);
    for (const auto& c : cases_32f) expect_formula(c);
}

TEST_P(EveryLevel, EveryScaleFactorIsExact) {
    const int16_t edges[] = {-32768, -32767, -3, -2, -1, 0, 1, 2, 3, 255, 16384, 32767};
    int16_t a[144], b[144], found[144];
    for (int i = 0; i < 144; ++i) a[i] = edges[i / 12], b[i] = edges[i % 12];
    for (int scale : {INT32_MIN, -40, -16, -15, -1, 0, 1, 2, 15, 16, 17, 18, 31, 32, 40, INT32_MAX}) {
        ASSERT_EQ(zelImgSub_16s_c1_sfs(a, 0, b, 0, found, 0, {144, 1}, scale), zelStsNoErr);
        for (int i = 0; i < 144; ++i)
            EXPECT_EQ(found[i], scaled<int16_t>(b[i] - a[i], scale))
                << a[i] << ", " << b[i] << ", scale " << scale;
    }
}

TEST_P(EveryLevel, ImageArithmeticRefusesInOrder) {
    uint16_t p[4] = {7};
    const auto abs_diff = [&](uint16_t* a, int a_step, int dst_step, ZelSize roi) {
        return zelImgAbsDiff_16u_c1(a, a_step, p, 4, p, dst_step, roi);
    };
    EXPECT_EQ(abs_diff(nullptr, 4, 4, {0, 1}), zelStsNullPtrErr);
    EXPECT_EQ(abs_diff(p, 1, 4, {2, 0}), zelStsSizeErr);
    EXPECT_EQ(abs_diff(p, 5, 3, {2, 1}), zelStsStepErr);
    EXPECT_EQ(abs_diff(p, 5, 4, {2, 1}), zelStsNotEvenStepErr);
    EXPECT_EQ(p[0], 7);
}
