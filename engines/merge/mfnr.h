// Multi-frame noise reduction: averages the frames of a burst as far as they agree with the first one. Where
// something moved, the first one stands alone. What noise is left is smoothed away within the picture.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "core/grid.h"
#include "engines/registration/aligned_frame.h"

// The most that blocks of each level of luma differ by noise alone. `differences` are those between the first
// frame and each other one: the mean squares of blocks of 8x8 pixels.
std::array<float, 256> noise_of_levels(Plane<const uint8_t> luma,
                                       const std::vector<Image<float>>& differences);

struct MfnrSettings {
    double noise_sigma = 0;   // of each frame, in levels
    float nr_strength = 60;   // the higher, the less frames may differ
    double ghost_ratio = 1;   // half of it is the share above which the first frame stands alone
    int erode_radius = 3;     // how far ghosts grow, in blocks of 8x8 pixels
    int smooth_radius = 2;    // how softly they end
    int epsilon = 0;          // the filter's, at most, in squared levels
};

// What at least two frames of one size show on average
struct Average {
    Nv12Image picture;
    Grid<uint16_t> epsilons;   // of the filter that smooths away what noise is left in each block
};
Average ko_qv_mfnr(std::span<const AlignedFrame> frames, const MfnrSettings& settings);
// Smooths away what noise is left. It needs the average alone, so the frames' memory may be gone.
void sfnr(const Average& average, Nv12<uint8_t> out);
