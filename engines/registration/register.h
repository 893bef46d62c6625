// Puts hand-held frames on top of each other.
#pragma once
#include <vector>

#include "core/image.h"
#include "engines/registration/align.h"

// Replaces all frames but the first by `warped` ones that lie on it, and drops those that moved too far.
// Returns how each of them moved.
std::vector<GlobalMotion> put_onto_first(std::vector<Frame>& burst, std::vector<Nv12Image>& warped);
