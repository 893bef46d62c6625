// A second way to remove ghosts, which no setting chooses so far.
#pragma once
#include "core/view.h"

// Where something moved before what the reference shows in white, its own brightness serves better than the
// matched one. Blends the reference with the deghosted frame there, through pyramids. All are planar 4:2:0 of
// one size; the ghost map has luma's size, and `white` is the frame's level for the reference's white.
struct WhiteGhosts {
    Plane<const uint8_t> frame, matched;   // luma of the frame before it was deghosted, and of the reference
    Plane<const uint8_t> ghosts;
    int white;
};
void blend_white_ghosts(const View<const uint8_t>& reference, const WhiteGhosts& seen,
                        const View<uint8_t>& deghosted);
