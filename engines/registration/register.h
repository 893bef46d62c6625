// Puts hand-held frames on top of each other.
#pragma once
#include <span>
#include <vector>

#include "core/image.h"
#include "engines/registration/align.h"

// How each of the others moved against the first frame
std::vector<GlobalMotion> find_motions(std::span<const Frame> burst);

// Replaces all frames but the first by `warped` ones that lie on it, and drops those that moved too far.
// Returns how each of them moved.
std::vector<GlobalMotion> put_onto_first(std::vector<Frame>& burst, std::vector<Nv12Image>& warped);
