// Filters for maps of where the scene moved
#pragma once
#include "core/arithmetic.clh"
#include "core/image.h"

// Mean of (2 * radius + 1)^2 samples, times `gain` sixteenths: ghosts, which are 255, grow. With `inverted`,
// the distance from 255 is amplified, and they shrink. Beyond the edges, samples repeat. The radius is 1, 2
// or 4.
void box_with_gain(Plane<const uint8_t> src, int radius, int gain, bool inverted, Arithmetic arithmetic,
                   Plane<uint8_t> dst);

// What every target does with the maps, by amplify(from, radius, gain, inverted, to), which is
// box_with_gain where the maps are. All have one size.

// Removes specks, grows what is left, and softens it, so that no seam shows where it ends.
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
