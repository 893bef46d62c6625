// Puts hand-held frames on top of each other.
#pragma once
#include <span>
#include <vector>

#include "core/image.h"
#include "engines/registration/align.h"
#include "engines/registration/aligned_frame.h"

// How each of the others moved against the first frame
std::vector<GlobalMotion> find_motions(std::span<const Frame> burst);

// Replaces frames that moved by `warped` ones that lie on the first, and drops those that moved too far.
// Returns how each of the others moved.
std::vector<GlobalMotion> put_onto_first(std::vector<AlignedFrame>& burst, std::vector<Nv12Image>& warped);
