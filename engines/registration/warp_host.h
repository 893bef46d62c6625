// Warps frames on the processor, so that they lie on their reference.
#pragma once
#include "core/view.h"
#include "engines/registration/motion.h"

// One plane. `motion` takes a pixel of `dst` to its place in `src`. Pixels that the source doesn't show
// aren't written. For fewer of them, the source may have a margin around its picture, which then begins at
// `origin`.
void ko_qv_warp_plane_parallel(Plane<const uint8_t> src, const Motion& motion, Plane<uint8_t> dst,
                               ZelPoint origin = {0, 0});

// Whole frames, in NV12 or planar YUV, to other memory. Pixels that the source doesn't show repeat its edges.
void ko_qv_warp_host(const View<const uint8_t>& src, const Motion& motion, const View<uint8_t>& dst);
