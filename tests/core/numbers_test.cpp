#include "core/numbers.h"

#include <gtest/gtest.h>

#include <set>
#include <vector>

#include "core/curve.h"
#include "spare/alignment_slots.h"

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
    const struct {
        const ko_qv_pwl_lut& lut;
        int value, result;
    } cases[] = {
        {search, 0, 0},     {search, 11, 3},   {search, 14, 10},  {search, 17, 9},  {search, 101, 65535},
        {equal, 128, 50},   {equal, 384, 200}, {equal, 513, 299}, {equal, 768, 0},  {equal, 65535, 0},
        {powers, 0, 9},     {powers, 1, 100},  {powers, 3, 300},  {powers, 5, 300}, {powers, 8, 0},
        {powers, 60000, 0}, {table, 1, 6},     {table, 2, 4},     {table, 3, 4},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ko_qv_pwl_lut_apply(c.lut, c.value), c.result)
            << "mode " << int(c.lut.mode) << " at " << c.value;
}

TEST(Curve, NoiseReductionDividesByTwoCurves) {
    const ko_qv_pwl_lut lut = ko_qv_pwl_lut_build_curve();
    EXPECT_EQ(lut.count, 384);
    const std::pair<int, int> points[] = {{0, 8191},   {1, 8191},   {2, 4096},   {3, 2731},
                                          {5, 1638},   {126, 65},   {127, 65},   {128, 8191},
                                          {130, 8191}, {131, 5461}, {133, 3277}, {383, 64}};
    for (const auto& [x, y] : points) EXPECT_EQ(ko_qv_pwl_lut_apply(lut, x), y) << x;
}

TEST(AlignmentSlots, FramesThatChangeTheReferenceGetACopy) {
    constexpr AlignmentSlot shared{false, true, false, 4, 4, -1}, separate{false, true, true, 6, 4, -1},
        reference{true, false, false, 4, 0, -1}, out{};
    const struct {
        std::vector<AlignmentSlot> frames;
        std::vector<int> slots, levels;
    } cases[] = {
        {{shared, reference, separate}, {1, 1, 3}, {4, 4, 6, 4}},
        {{separate, reference, shared, separate, shared}, {1, 1, 5, 6, 5}, {6, 4, 4, 6, 4, 4, 4}},
        {{out, reference, separate}, {0, 0, 0}, {4, 6}},
    };
    for (auto [frames, slots, levels] : cases) {
        int reference_slot, targets;
        ASSERT_TRUE(ko_qv_collect_record_indices(frames, reference_slot, targets));
        for (size_t i = 0; i < frames.size(); ++i) EXPECT_EQ(frames[i].target_slot, slots[i]) << i;
        EXPECT_EQ(size_t(targets), std::set(slots.begin(), slots.end()).size());
        std::vector<int> found(levels.size());
        ASSERT_TRUE(ko_qv_count_pyramid_levels(frames, found));
        EXPECT_EQ(found, levels);
    }
    int unused;
    std::vector<AlignmentSlot> two{reference, reference}, eleven(11, shared);
    EXPECT_FALSE(ko_qv_collect_record_indices(two, unused, unused));
    EXPECT_FALSE(ko_qv_count_pyramid_levels(eleven, {}));
}
}
