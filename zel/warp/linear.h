// Linear interpolation of a run of pixels in one row, where most of a warp's time goes.
#pragma once
#include "zel/core/operation.h"

struct ZelWarpSource {
    const uint8_t* data;
    int64_t step;
    int last_column, last_row;   // 1 or more: a pixel is mixed from two by two
};

// The run begins at column x of row y. Positions outside the source count as its nearest edge.
using ZelWarpRun = void(const ZelWarpSource& src, const double coeffs[9], int x, int y, uint8_t* dst,
                        int count);
ZEL_OPERATION(zelWarpLinearPerspective_8u, ZelWarpRun);
ZEL_OPERATION(zelWarpLinearPerspective_8u_c2, ZelWarpRun);   // two samples to a pixel, such as colours
ZEL_OPERATION(zelWarpLinearAffine_8u, ZelWarpRun);
