// Pictures of a scene that moved in a known way.
#pragma once
#include <algorithm>
#include <cmath>

#include "engines/registration/motion.h"
#include "scenes/picture.h"

inline Motion motion_of(const Homography& h) {
    Motion motion;
    std::copy(h.begin(), h.end(), motion.c);
    return motion;
}

inline Nv12Image moved_scene(ZelSize size, const Homography& motion, float noise = 0, uint32_t seed = 1) {
    return rendered(size, {motion, noise, seed}, Surfaces(3));
}

// The largest distance of a corner from where it should be, in pixels
inline double corner_error(ZelSize size, const Motion& found, const Motion& truth) {
    double worst = 0;
    const zel::Quad here = zel::mapped(found, {0, 0, size.width, size.height}),
                    there = zel::mapped(truth, {0, 0, size.width, size.height});
    for (int i = 0; i < 4; ++i)
        worst = std::max(
            worst, std::hypot(here.vertex[i].x - there.vertex[i].x, here.vertex[i].y - there.vertex[i].y));
    return worst;
}
