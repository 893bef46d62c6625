// Warps frames as the image-processing unit does: the made-up unit in `scenes` does it by this.
#pragma once
#include "core/image.h"
#include "engines/registration/warp_descr.h"
#include "spare/roi.h"

// To other memory, by a grid that ko_qv_warp_calc_coordinates accepted.
//
// With a unit, as that does it: in blocks, and the frame repeats its edges. Without one by the exact motion,
// and where that leads beyond the frame, the frame itself shows, unaligned.
void ko_qv_warp_ref(const Frame& frame, const Motion& motion, const ko_qv_warp_descr& grid,
                    const ko_qv_acceleration_api* unit, Nv12<uint8_t> dst);

// A picture in planar 4:2:0 as the unit reads it, in the middle of a padded frame. By default, its edges
// continue there.
Picture ko_frame_yuv420_copy_with_border(const View<const uint8_t>& src, Border border = {});

// The unit's way, with the mode of the grid. The frame may be in the same place.
void warp_blocks(const Frame& frame, const ko_qv_warp_descr& grid, int32_t mode, Nv12<uint8_t> dst);
