#include "spare/alignment_slots.h"

#include <algorithm>

bool ko_qv_collect_record_indices(std::span<AlignmentSlot> frames, int& reference_slot, int& targets) {
    int taking_part = 0, references = 0;
    for (const AlignmentSlot& frame : frames) {
        if (frame.is_reference) reference_slot = taking_part, ++references;
        taking_part += frame.is_reference || frame.estimate;
    }
    if (references != 1) return false;

    // The first frame to be aligned gets the reference itself, and with it all others if it leaves that as it
    // is.
    constexpr int none = -1;
    int next = taking_part, shared = reference_slot;
    bool first = true;
    for (AlignmentSlot& frame : frames) {
        if (!frame.estimate) {
            if (frame.is_reference) frame.target_slot = reference_slot;
            continue;
        }
        if (frame.separate_reference) {
            if (first) shared = none;
            frame.target_slot = first ? reference_slot : next++;
        } else {
            if (shared == none) shared = next++;
            frame.target_slot = shared;
        }
        first = false;
    }
    targets = 1 + next - taking_part;
    return true;
}

bool ko_qv_count_pyramid_levels(std::span<const AlignmentSlot> frames, std::span<int> levels) {
    if (frames.size() > 10) return false;
    for (const AlignmentSlot& frame : frames)
        if (frame.estimate && frame.levels < frame.target_levels) return false;
    std::fill(levels.begin(), levels.end(), 1);
    int slot = 0;
    for (const AlignmentSlot& frame : frames) {
        if (!frame.estimate && !frame.is_reference) continue;
        if (frame.estimate)
            levels[frame.target_slot] = std::max(levels[frame.target_slot], frame.target_levels);
        levels[slot] = std::max(levels[slot], frame.levels);
        ++slot;
    }
    return true;
}
