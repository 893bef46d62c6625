// Where the scene moved, an exposure takes the reference's content, in its own brightness.
#pragma once
#include <vector>

#include "core/arithmetic.clh"
#include "engines/merge/deghost_settings.h"

// The first and the last block (of 2x2 pixels) of each row that lie within the frame after it was warped by
// `motion`. Those beyond hold repeated edges, not the scene.
std::vector<int> seen_blocks(const Motion& motion, ZelSize frame);

// The frame was warped onto the reference.
void ko_qv_deghost_host(Nv12<const uint8_t> reference, const DeghostParams& params, Arithmetic arithmetic,
                        Nv12<uint8_t> frame);
// Only puts the reference, in the frame's brightness, where the frame holds repeated edges. They stay where
// the reference is white.
void replace_unseen(Nv12<const uint8_t> reference, const DeghostParams& params, Arithmetic arithmetic,
                    Nv12<uint8_t> frame);
