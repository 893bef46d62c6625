#include "engines/registration/align.h"

#include <algorithm>
#include <cmath>

GlobalMotion lost_beyond_envelope(const std::optional<Motion>& found, ZelSize frame) {
    if (!found) return {no_motion, true};
    return {*found, ko_qv_warp_exceeds_envelope(frame, *found)};
}

int pyramid_depth(ZelSize frame) {
    const int longer_side = std::max(frame.width, frame.height);
    return std::clamp(static_cast<int>(std::ceil(std::log2(longer_side / 64.0))), 1, 4);
}

Pyramid reference_pyramid(Plane<const uint8_t> luma) { return Pyramid(luma, pyramid_depth(luma.size())); }

GlobalMotion ko_qv_global_me(const Pyramid& reference, Plane<const uint8_t> frame) {
    return lost_beyond_envelope(ko_qv_fit_model(reference, Pyramid(frame, reference.levels())), frame.size());
}
