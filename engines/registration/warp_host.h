// Warps frames on the processor, so that they lie on their reference.
#pragma once
#include "core/view.h"
#include "engines/registration/motion.h"

// Whole frames, in NV12 or planar YUV, to other memory. Pixels that the source doesn't show repeat its edges.
void ko_qv_warp_host(const View<const uint8_t>& src, const Motion& motion, const View<uint8_t>& dst);
