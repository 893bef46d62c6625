// Where the scene moved, an exposure takes the reference's content, in its own brightness.
#pragma once
#include <vector>

#include "core/blocks.h"
#include "engines/merge/deghost_settings.h"

// Weights of the reference, in maps of chroma's size
struct GhostWeights {
    Plane<const uint8_t> luma, chroma;
};
// Blends two rows of the frame with those of `matched`, in place. `scratch` holds two weights for each block.
void blend_rows(Nv12<const uint8_t> matched, const GhostWeights& weights, int row, uint8_t* scratch,
                Nv12<uint8_t> frame);

// Blocks that the frame shows, row by row. Beyond its border it repeats its edges, which the scene doesn't.
std::vector<zel::Span> seen_blocks(const Motion& motion, ZelSize frame);

// The frame lies on the reference already.
void ko_qv_deghost_host(Nv12<const uint8_t> reference, const DeghostParams& params, Arithmetic arithmetic,
                        Nv12<uint8_t> frame);
// Beyond the border of the frame, where that repeats its edges, puts the matched reference.
void replace_unseen(Nv12<const uint8_t> reference, const DeghostParams& params, Arithmetic arithmetic,
                    Nv12<uint8_t> frame);
