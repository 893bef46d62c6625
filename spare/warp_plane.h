// Warps single planes on the processor.
#pragma once
#include "core/view.h"
#include "engines/registration/motion.h"

// `motion` takes a pixel of `dst` to its place in `src`. Pixels that the source doesn't show
// aren't written. For fewer of them, the source may have a margin around its picture, which then begins at
// `origin`.
void ko_qv_warp_plane_parallel(Plane<const uint8_t> src, const Motion& motion, Plane<uint8_t> dst,
                               ZelPoint origin = {0, 0});
