// Where the scene moved, an exposure takes the reference's content, in its own brightness.
#pragma once
#include <vector>

#include "core/blocks.h"
#include "engines/merge/deghost_settings.h"

// The first and the last block of each row that the frame shows. Beyond its border it repeats its edges,
// which the scene doesn't.
std::vector<int> seen_blocks(const Motion& motion, ZelSize frame);

// The frame lies on the reference already.
void ko_qv_deghost_host(Nv12<const uint8_t> reference, const DeghostParams& params, Arithmetic arithmetic,
                        Nv12<uint8_t> frame);
// Beyond the border of the frame, where that repeats its edges, puts the matched reference.
void replace_unseen(Nv12<const uint8_t> reference, const DeghostParams& params, Arithmetic arithmetic,
                    Nv12<uint8_t> frame);
