// How frames moved against a reference, from their luma.
#pragma once
#include <span>

#include "engines/registration/fit.h"

// What to find out about a picture of a bracket. All were given equal distributions of brightness.
struct ko_qv_align_params {
    bool is_reference = false;   // it didn't move
    bool estimate = false;
    int reference_index = 0;   // the picture that it moved against
    FitSettings fit = {};
};
// Writes the motions that are asked for. False, and nothing written, where one of them isn't found.
bool ko_qv_alignment_estimation(std::span<const Pyramid> pictures,
                                std::span<const ko_qv_align_params> records, std::span<Motion> motions);

// For a burst. A frame is lost if it moved too far, or if no motion was found: then `motion` is no_motion.
struct GlobalMotion {
    Motion motion;
    bool is_lost;
};
Pyramid reference_pyramid(Plane<const uint8_t> luma);
GlobalMotion ko_qv_global_me(const Pyramid& reference, Plane<const uint8_t> frame);
