#include "spare/alignment.h"

#include <algorithm>

#include "core/error.h"

bool ko_qv_alignment_estimation(std::span<const Pyramid> pictures,
                                std::span<const ko_qv_align_params> records, std::span<Motion> motions) {
    require(records.size() <= pictures.size() && records.size() <= motions.size(),
            "Each record needs a picture and a motion.");
    std::vector<Motion> found(motions.begin(), motions.end());
    for (size_t i = 0; i < records.size(); ++i) {
        const ko_qv_align_params& record = records[i];
        if (record.estimate) {
            require(record.reference_index >= 0 && record.reference_index < int(pictures.size()),
                    "There is no such reference.");
            const std::optional<Motion> motion =
                ko_qv_fit_model(pictures[record.reference_index], pictures[i], record.fit);
            if (!motion) return false;
            found[i] = *motion;
        } else if (record.is_reference) {
            found[i] = no_motion;
        }
    }
    std::copy(found.begin(), found.end(), motions.begin());
    return true;
}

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
        if (frame.estimate) {
            levels[frame.target_slot] = std::max(levels[frame.target_slot], frame.target_levels);
            levels[slot] = std::max(levels[slot], frame.levels);
        }
        ++slot;
    }
    return true;
}
