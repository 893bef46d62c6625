// Multi-frame noise reduction: averages the frames of a burst as far as they agree with the first one. Where
// something moved, the first one stands alone. What noise is left is smoothed away within the picture.
#pragma once
#include <span>

#include "core/view.h"

struct MfnrSettings {
    double noise_sigma = 0;   // of each frame, in levels
    float nr_strength = 60;   // the higher, the less frames may differ
    double ghost_ratio = 1;   // half of it is the share above which the first frame stands alone
    int erode_radius = 3;     // how far ghosts grow, in blocks of 8x8 pixels
    int smooth_radius = 2;    // how softly they end
    int epsilon = 0;          // the most that the filter may smooth, in squared levels
    bool are_warped = true;   // all frames but the first
};

// The frames lie on top of each other; a single one is its own result. All pictures have one size, and `out`
// has memory of its own.
void ko_qv_mfnr(std::span<const Frame> frames, const MfnrSettings& settings, Nv12<uint8_t> out);
