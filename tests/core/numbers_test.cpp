#include "core/numbers.h"

#include <gtest/gtest.h>

#include "core/curve.h"

namespace {
TEST(Numbers, ShiftsRoundHalvesToEven) {
    const struct {
        int64_t value;
        int shift;
        int64_t result;
    } cases[] = {{1, 1, 0},    {3, 1, 2},    {5, 1, 2},   {7, 1, 4},          {-3, 1, -2},
                 {-1, 1, 0},   {6, 2, 2},    {10, 2, 2},  {14, 2, 4},         {11, 2, 3},
                 {-10, 2, -2}, {-11, 2, -3}, {-7, 0, -7}, {INT32_MAX, 31, 1}, {int64_t{255} << 40, 40, 255}};
    for (const auto& c : cases)
        EXPECT_EQ(ko_qv_round_shift(c.value, c.shift), c.result) << c.value << " >> " << c.shift;
}

TEST(Curve, NoiseReductionDividesByTwoCurves) {
    const ko_qv_pwl_lut lut = ko_qv_pwl_lut_build_curve();
    EXPECT_EQ(lut.count, 384);
    const std::pair<int, int> points[] = {{0, 8191},   {1, 8191},   {2, 4096},   {3, 2731},
                                          {5, 1638},   {126, 65},   {127, 65},   {128, 8191},
                                          {130, 8191}, {131, 5461}, {133, 3277}, {383, 64}};
    for (const auto& [x, y] : points) EXPECT_EQ(lut.y[x], y) << x;
}
}
