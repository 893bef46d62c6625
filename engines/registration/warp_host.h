// Shows frames as their reference would.
#pragma once
#include "core/view.h"
#include "engines/registration/motion.h"

// One plane. What the source doesn't show isn't written; to show more, it may have a margin, so that its
// picture begins at `origin`.
void ko_qv_warp_plane_parallel(Plane<const uint8_t> src, const Motion& motion, Plane<uint8_t> dst,
                               ZelPoint origin = {0, 0});

// Whole frames, in NV12 or planar YUV, to other memory. What the source doesn't show repeats its edges.
void ko_qv_warp_host(const View<const uint8_t>& src, const Motion& motion, const View<uint8_t>& dst);
