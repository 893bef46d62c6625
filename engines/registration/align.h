// How frames moved against a reference, from their luma.
#pragma once
#include "engines/registration/fit.h"

// A frame is lost if it moved too far, or if no motion was found: then, `motion` is no_motion.
struct GlobalMotion {
    Motion motion;
    bool is_lost;
};
Pyramid reference_pyramid(Plane<const uint8_t> luma);
GlobalMotion ko_qv_global_me(const Pyramid& reference, Plane<const uint8_t> frame);
