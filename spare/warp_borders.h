// How far the image-processing unit reads beyond a frame's blocks when it warps by a grid.
#pragma once
#include "engines/registration/motion.h"

struct WarpBorders {   // in pixels, with some more to be safe
    int top_border, bottom_border, left_border, right_border;
};
// Of a motion that ko_qv_warp_calc_coordinates accepts
WarpBorders warp_borders(ZelSize frame, const Motion& motion);
