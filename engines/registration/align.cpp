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
    const Pyramid moving(frame, reference.levels());
    const auto fit = [&](const FitSettings& settings) {
        return lost_beyond_envelope(ko_qv_fit_model(reference, moving, settings), frame.size());
    };
    const GlobalMotion found = fit({});
    if (!found.is_lost) return found;
    // One edge of a wall tells too little of a perspective, but enough of a hand that shifted and turned the
    // camera. As most points lie where nothing shows, more are tried. Where such a motion leaves far more
    // difference than the perspective, that is true: the frame did move too far.
    const GlobalMotion rigid = fit({.points_wanted = 1200, .model = MotionModel::rigid});
    const auto left = [&](const GlobalMotion& by) { return difference_left(reference, moving, by.motion); };
    return !rigid.is_lost && left(rigid) <= 2 * left(found) ? rigid : found;
}
