// How frames moved against a reference, from their luma.
#pragma once
#include "engines/registration/fit.h"

// A frame is lost if it moved too far, or if no motion was found: then, `motion` is no_motion.
struct GlobalMotion {
    Motion motion;
    bool is_lost;
    bool is_undone_by_warp() const { return !is_lost && !ko_qv_motion_matrix_is_identity(motion); }
};
// What a fit has found for frames of this size, lost if that is nothing, or too far
GlobalMotion lost_beyond_envelope(const std::optional<Motion>& found, ZelSize frame);

// How many levels of their pyramids are compared: the longer side of the smallest is 65 to 128 samples, but
// that of large frames more, as there are at most 4.
int pyramid_depth(ZelSize frame);
Pyramid reference_pyramid(Plane<const uint8_t> luma);
GlobalMotion ko_qv_global_me(const Pyramid& reference, Plane<const uint8_t> frame);
