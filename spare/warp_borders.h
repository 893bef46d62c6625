// How far the image-processing unit reads beyond a frame's blocks when it warps by a grid.
#pragma once
#include "engines/registration/warp_descr.h"

struct WarpBorders {   // in pixels, with some more to be safe
    int top_border, bottom_border, left_border, right_border;
};
// Of a grid that ko_qv_warp_calc_coordinates filled in, with the same frame and mode
WarpBorders warp_borders(const ko_qv_warp_descr& grid, ZelSize frame, int32_t mode);
