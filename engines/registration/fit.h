// Finds the motion between two pictures, from coarse to fine, and not misled by what moves by itself.
#pragma once
#include <optional>

#include "engines/registration/motion.h"
#include "engines/registration/pyramid.h"
#include "engines/registration/sample_points.h"
#include "engines/registration/weights.h"

enum class MotionModel {
    affine,
    rigid,   // shifted and turned
    translation,
    perspective,
    rotation   // of the camera
};

struct FitSettings {
    int points_wanted = 800;   // to compare at each level, 400 to 1200
    int irls_passes = 5;       // solutions in each iteration, the points weighted anew
    int iterations_finest = 5, iterations_coarse = 3;   // at the first level and at the others
    int range_low = 0, range_high = 255;   // samples that count: of the reference, or those that are listed
    // Chooses the points to compare throughout, at the smallest level of the moving picture, which may have
    // more levels than the reference. Without it, each level has points of its own.
    std::vector<zel::Point> (*list_points)(Plane<const uint8_t> picture, int wanted,
                                           SampleRange range) = nullptr;
    MotionModel model = MotionModel::perspective;
    ko_qv_fit_weight_fn weight = ko_qv_fit_weight_tukey;
    float focal0 = 3135.44f, focal1 = 3135.44f;   // of the reference and the other, in pixels; for rotations
};

// None where the pictures don't tell, or the settings are out of range. It may still be wrong: test it with
// ko_qv_warp_exceeds_envelope. The moving pyramid has at least the levels of the reference.
std::optional<Motion> ko_qv_fit_model(const Pyramid& reference, const Pyramid& moving,
                                      const FitSettings& settings = {});

// What still differs where a motion leads: a mean square that tells which of several motions fits better.
double difference_left(const Pyramid& reference, const Pyramid& moving, const Motion& motion);
