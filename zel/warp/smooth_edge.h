#pragma once
#include "zel/warp/channels.h"
#include "zel/warp/geometry.h"

// Softens the staircase that a warp leaves along the slanted sides of a convex quadrangle: each pixel just
// outside takes on its neighbour inside, the more the closer the side runs. Changes pixels of the region
// only; alpha is blended too.
void zelImgWarpSmoothEdge(void* dst, int dst_step, int layout_code, const zel::Quad& quad, ZelRect region);
