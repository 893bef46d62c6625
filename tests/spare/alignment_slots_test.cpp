#include "spare/alignment_slots.h"

#include <gtest/gtest.h>

#include <set>
#include <vector>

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
