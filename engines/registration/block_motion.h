// Where the blocks of a plane went.
#pragma once
#include <span>

#include "core/view.h"
#include "engines/registration/block_vector.clh"

ZelSize blocks_of_plane(ZelSize plane);   // how many there are across and down

// For each block of `plane`, row by row, how far from its own place it lies in `other`, which has the same
// size. It is looked for around its predicted place.
void find_blocks(Plane<const uint8_t> plane, Plane<const uint8_t> other,
                 std::span<const BlockVector> predictions, std::span<BlockVector> found);
