// Repairs the edges of a warped picture: what came from beyond its source is replaced by the picture as it
// was, with a soft transition. In this order: prepare the source, warp it with zeros around it, mark, blend.
#pragma once
#include "core/view.h"
#include "spare/warp_borders.h"

// Near the edges, luma of 0 becomes 1, so that a 0 after the warp comes from beyond the edge. `across` and
// `down` are how far the warp may reach.
void ko_qv_preproc_frame_border(Plane<uint8_t> luma, int across, int down);

// 255 where the source is to show, else 0
void ko_qv_border_create_mask(Plane<const uint8_t> warped_luma, Plane<uint8_t> mask, int across, int down);

// NV12 or planar 4:2:0. The mask is smoothed along the edges, in bands as wide as `bands` tells, over
// `radius` samples on either side: 4 to 1023.
void ko_qv_border_process(const View<uint8_t>& warped, const View<const uint8_t>& source, Plane<uint8_t> mask,
                          const WarpBorders& bands, int radius);
