// Aligns the frames of a bracket, of which each may have a reference of its own.
#pragma once
#include "engines/registration/align.h"

// What to find out about a picture of a bracket. All were given equal distributions of brightness.
struct ko_qv_align_params {
    bool is_reference = false;   // it didn't move
    bool estimate = false;
    int reference_index = 0;   // the picture that it moved against
    FitSettings fit = {};
};
// Writes the motions that are asked for. False, and nothing written, where one of them isn't found.
bool ko_qv_alignment_estimation(std::span<const Pyramid> pictures,
                                std::span<const ko_qv_align_params> records, std::span<Motion> motions);

// Which picture each frame is aligned against. The frames that take part have the first slots; copies of the
// reference follow, for frames that change it.
struct AlignmentSlot {
    bool is_reference, estimate;   // neither: the frame takes no part
    bool separate_reference;       // it changes the reference, so it needs a copy of its own
    int levels, target_levels;     // of the pyramids of the frame and of what it is aligned against
    int target_slot;
};

// Sets the target slots; `targets` is how many pictures they name. False unless there is exactly one
// reference.
bool ko_qv_collect_record_indices(std::span<AlignmentSlot> frames, int& reference_slot, int& targets);

// How many pyramid levels each slot needs, those of copies included. A reference that isn't aligned itself
// needs those of the frames that are aligned against it. False, and nothing written, for more than 10 frames
// or for one with fewer levels than its target.
bool ko_qv_count_pyramid_levels(std::span<const AlignmentSlot> frames, std::span<int> levels);
