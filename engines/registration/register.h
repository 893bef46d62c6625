// Puts hand-held frames on top of each other.
#pragma once
#include <span>
#include <vector>

#include "core/image.h"
#include "engines/registration/align.h"
#include "engines/registration/warp_host.h"

// Writes `dst` as the reference would show the frame; false, and nothing written, where it moved too far.
bool put_onto(const Pyramid& reference, const View<const uint8_t>& frame, const View<uint8_t>& dst);

// Replaces all frames but the first by `warped` ones that lie on it, and drops those that moved too far.
// Returns how each of them moved.
std::vector<GlobalMotion> put_onto_first(std::vector<Frame>& burst, std::vector<Nv12Image>& warped);

// Warps all frames but the base onto the base, in place. Sets the flags of those that stay as they are: they
// moved too far, or there was no memory for them, which is an error once the others are done.
void ko_qv_image_registration(std::span<const View<uint8_t>> frames, int base, std::span<int32_t> flags);
