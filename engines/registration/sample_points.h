// Where pictures are compared to find a motion. All points are whole numbers, at least 2 from the edge.
#pragma once
#include <vector>

#include "core/view.h"
#include "engines/registration/motion.h"

struct SampleRange {   // of those that count
    int low, high;
    bool contains(int sample) const { return sample >= low && sample <= high; }
};

// From each square of a grid over what both pictures show, the steepest of up to 64 samples: flat ones tell
// nothing of a motion. About as many points as wanted.
std::vector<zel::Point> grid_points(Plane<const uint8_t> reference, const Motion& motion, int wanted,
                                    SampleRange range);
