#include "spare/curve.h"

#include <gtest/gtest.h>

#include <vector>

TEST(Curve, PointsAreJoinedByLines) {
    const auto curve = [](CurveMode mode, const std::vector<std::pair<int, int>>& points) {
        ko_qv_pwl_lut lut{{}, {}, uint16_t(points.size()), 8, mode};
        for (size_t i = 0; i < points.size(); ++i) lut.x[i] = points[i].first, lut.y[i] = points[i].second;
        return lut;
    };
    const ko_qv_pwl_lut search = curve(CurveMode::search, {{10, 0}, {14, 10}, {20, 7}, {100, 65535}});
    const ko_qv_pwl_lut equal = curve(CurveMode::equal_segments, {{0, 0}, {256, 100}, {512, 300}, {768, 0}});
    const ko_qv_pwl_lut powers =
        curve(CurveMode::power_of_two_segments, {{0, 9}, {1, 100}, {2, 200}, {4, 400}, {8, 0}});
    const ko_qv_pwl_lut table = curve(CurveMode::table, {{0, 5}, {0, 6}, {0, 4}});
    const ko_qv_pwl_lut unlisted = curve(CurveMode{7}, {{0, 5}, {9, 6}});
    const struct {
        const ko_qv_pwl_lut& lut;
        int value, result;
    } cases[] = {
        {search, 0, 0},     {search, 11, 3},   {search, 14, 10},  {search, 17, 9},  {search, 101, 65535},
        {equal, 128, 50},   {equal, 384, 200}, {equal, 513, 299}, {equal, 768, 0},  {equal, 65535, 0},
        {powers, 0, 9},     {powers, 1, 100},  {powers, 3, 300},  {powers, 5, 300}, {powers, 8, 0},
        {powers, 60000, 0}, {table, 1, 6},     {table, 2, 4},     {table, 3, 4},    {unlisted, 0, 0},
        {unlisted, 9, 9},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ko_qv_pwl_lut_apply(c.lut, c.value), c.result)
            << "mode " << int(c.lut.mode) << " at " << c.value;
    for (const CurveMode mode : {CurveMode::search, CurveMode::equal_segments}) {
        const ko_qv_pwl_lut all_values = curve(mode, {{0, 0}, {32768, 100}, {65536, 300}});
        EXPECT_EQ(ko_qv_pwl_lut_apply(all_values, 49152), 200) << "mode " << int(mode);
    }
}
