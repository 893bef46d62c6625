// Finds the camera's motion from those of the blocks: each votes for its own.
#pragma once
#include <vector>

#include "engines/registration/block_motion.h"
#include "engines/registration/motion_memory.h"

struct MotionTuning {
    int model = 1;                                   // has no effect
    int pyr_high = 5;                                // the level that the search begins with
    int bright_thr_low = 4, bright_thr_high = 250;   // blocks beyond these have no vote
    // The share of all votes that a motion needs: the lower one if that of the last pair was clear
    float motion_min_area_low = 0.1f, motion_min_area_high = 0.17f;
    float zeros_thr_w = 0.0625f;   // the share that a camera at rest needs
    float flat_thr_ratio = 0.5f;   // how much other votes, and blocks without one, count against a motion

    float motion_min_area(bool last_was_clear) const {
        return last_was_clear ? motion_min_area_low : motion_min_area_high;
    }
};

struct Votes {
    Image<float> weights;   // of a whole picture that can tell: 1 together
    float undecided = 0;    // what blocks lost for bad exposure and for lack of detail
};
// `exposure` has a sample for each block, `detail` 4x4 of them.
Votes weigh_votes(Plane<const uint8_t> exposure, Plane<const uint8_t> detail, const MotionMemory& memory,
                  const MotionTuning& tuning);

struct Vote {
    bool is_clear;
    HalfPixels motion;        // none where it isn't clear
    float range_x, range_y;   // in half pixels: blocks that are nearer agree with the motion
};
// Vectors in quarter samples of the half picture are half pixels of the whole one.
Vote count_votes(const std::vector<BlockVector>& vectors, const Votes& votes, const MotionTuning& tuning,
                 bool last_was_clear);
