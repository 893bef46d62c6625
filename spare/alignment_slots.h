// Which picture each frame of a bracket is aligned against. The frames that take part have the first slots;
// copies of the reference follow, for frames that change it.
#pragma once
#include <span>

struct AlignmentSlot {
    bool is_reference, estimate;   // neither: the frame takes no part
    bool separate_reference;
    int levels, target_levels;   // of the pyramids of the frame and of what it is aligned against
    int target_slot;
};

// Sets the target slots; `targets` is how many pictures they name. False unless there is exactly one
// reference.
bool ko_qv_collect_record_indices(std::span<AlignmentSlot> frames, int& reference_slot, int& targets);

// How many pyramid levels each slot needs. False, and nothing written, for more than 10 frames or for one
// with fewer levels than its target.
bool ko_qv_count_pyramid_levels(std::span<const AlignmentSlot> frames, std::span<int> levels);
