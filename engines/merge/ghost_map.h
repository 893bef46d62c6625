// Where the scene moved between two exposures, in maps of chroma's size.
#pragma once
#include "core/blocks.h"
#include "core/image.h"
#include "engines/merge/deghost_settings.h"

struct GhostBlocks {
    uint8_t luma[blocks_at_once], chroma[blocks_at_once];   // 0: at rest, 255: moved
    uint8_t comparable[blocks_at_once];                     // 0 or 255
};
// Gives the reference the frame's brightness.
void match(const DeghostParams& params, RgbBlocks<uint8_t>& reference);
// The reference was matched.
void compare(const RgbBlocks<uint8_t>& frame, const RgbBlocks<uint8_t>& reference,
             const DeghostParams& params, Arithmetic arithmetic, GhostBlocks& ghosts);

// Mean of (2 * radius + 1)^2 samples, times `gain` sixteenths. Beyond the edges, these repeat.
void ko_qv_box_with_gain(Plane<const uint8_t> src, int radius, int gain, bool inverted, Arithmetic arithmetic,
                         Plane<uint8_t> dst);

// Removes specks, grows what is left, and softens it. `scratch` has the map's size.
void ghost_map_smooth(int erosion_gain, int dilation_gain, Arithmetic arithmetic, Image<uint8_t>& map,
                      Image<uint8_t>& scratch);
