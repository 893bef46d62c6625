#include "spare/alignment.h"

#include <gtest/gtest.h>

#include <set>
#include <vector>

#include "tests/engines/registration/moved.h"

TEST(AlignmentEstimation, WritesWhatIsAskedFor) {
    const Nv12Image picture = moved_scene({320, 240}, identity);
    std::vector<Pyramid> pictures;
    for (int i = 0; i < 3; ++i) pictures.emplace_back(picture.luma, 2);
    const Motion before{{7, 7, 7, 7, 7, 7, 7, 7, 7}};
    std::vector<ko_qv_align_params> records{{.is_reference = true}, {}, {.estimate = true}};
    std::vector<Motion> motions(3, before);
    EXPECT_TRUE(ko_qv_alignment_estimation(pictures, records, motions));
    EXPECT_TRUE(ko_qv_motion_matrix_is_identity(motions[0]));
    EXPECT_EQ(motions[1].c[0], 7);
    EXPECT_TRUE(ko_qv_motion_matrix_is_identity(motions[2]));

    records[2].fit.range_low = 256;   // no sample counts
    motions.assign(3, before);
    EXPECT_FALSE(ko_qv_alignment_estimation(pictures, records, motions));
    EXPECT_EQ(motions[0].c[0], 7);
    records[2].reference_index = 3;
    EXPECT_ANY_THROW(ko_qv_alignment_estimation(pictures, records, motions));
}

TEST(AlignmentSlots, FramesThatChangeTheReferenceGetACopy) {
    constexpr AlignmentSlot shared{false, true, false, 4, 4, -1}, separate{false, true, true, 6, 4, -1},
        reference{true, false, false, 7, 0, -1}, out{};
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
