// Finds the motion between two pictures, from coarse to fine, and not misled by what moves by itself.
#pragma once
#include <optional>

#include "engines/registration/motion.h"
#include "engines/registration/pyramid.h"

struct FitSettings {
    int points = 800;                   // compared at each level
    int reweightings = 5;               // of the points, in each iteration
    int finest = 5, coarse = 3;         // iterations at the first level and at the others
    int darkest = 0, brightest = 255;   // samples of the reference that count
};

// None where the pictures don't tell. It may still be wrong: test it with ko_qv_warp_exceeds_envelope. Both
// pyramids have the same levels.
std::optional<Motion> ko_qv_fit_model(const Pyramid& reference, const Pyramid& moving,
                                      const FitSettings& settings = {});
