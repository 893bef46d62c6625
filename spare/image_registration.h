// Puts a burst onto any of its frames.
#pragma once
#include <span>

#include "core/view.h"

// Warps all frames but the base onto the base, in place. Pixels that a frame doesn't show get luma 0 and
// chroma 127. Sets the flags of those that stay as they are: they moved too far, or there was no memory for
// them, which is an error once the others are done.
void ko_qv_image_registration(std::span<const View<uint8_t>> frames, int base, std::span<int32_t> flags);
