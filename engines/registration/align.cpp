#include "engines/registration/align.h"

#include <algorithm>
#include <cmath>

Pyramid reference_pyramid(Plane<const uint8_t> luma) {
    const int deepest = static_cast<int>(std::ceil(std::log2(luma.width / 64.0)));
    return Pyramid(luma, std::clamp(deepest, 1, 4));
}

GlobalMotion ko_qv_global_me(const Pyramid& reference, Plane<const uint8_t> frame) {
    const std::optional<Motion> motion = ko_qv_fit_model(reference, Pyramid(frame, reference.levels()));
    if (!motion) return {no_motion, true};
    return {*motion, ko_qv_warp_exceeds_envelope(frame.size(), *motion)};
}
