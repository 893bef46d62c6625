#include "engines/registration/align.h"

#include <algorithm>
#include <cmath>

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

Pyramid reference_pyramid(Plane<const uint8_t> luma) {
    const int deepest = static_cast<int>(std::ceil(std::log2(luma.width / 64.0)));
    return Pyramid(luma, std::clamp(deepest, 1, 4));
}

GlobalMotion ko_qv_global_me(const Pyramid& reference, Plane<const uint8_t> frame) {
    const std::optional<Motion> motion = ko_qv_fit_model(reference, Pyramid(frame, reference.levels()));
    if (!motion) return {no_motion, true};
    return {*motion, ko_qv_warp_exceeds_envelope(frame.size(), *motion)};
}
