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

// Mean of (2 * radius + 1)^2 samples, times `gain` sixteenths. Beyond the edges, these repeat. The radius is
// 1, 2 or 4.
void ko_qv_box_with_gain(Plane<const uint8_t> src, int radius, int gain, bool inverted, Arithmetic arithmetic,
                         Plane<uint8_t> dst);

// What every target does with the maps, by amplify(from, radius, gain, inverted, to), which is
// ko_qv_box_with_gain where the maps are. All have one size.

// Removes specks, grows what is left, and softens it.
template <class Map, class Amplify>
void ghost_map_smooth(int erosion_gain, int dilation_gain, const Amplify& amplify, Map& map, Map& scratch) {
    amplify(map, 1, erosion_gain, true, scratch);
    amplify(scratch, 4, dilation_gain, false, map);
    amplify(map, 4, 16, false, scratch);
    std::swap(map, scratch);
}
// What can be compared grows by a block: ghosts before white leave no outline.
template <class Map, class Amplify>
void grow_comparable(const Map& comparable, const Amplify& amplify, const Map& grown) {
    amplify(comparable, 2, 44, false, grown);
}
