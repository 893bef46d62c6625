// A second form of the weights that exposures have in the chroma blend.
#pragma once
#include "engines/merge/chroma_blend.h"

// By the code of the brightest channel, on straight lines from point to point: ChromaBlendStage::weights ends
// its ramp at a power of two, this one at `high_thr`.
std::array<uint8_t, 256> weights_by_points(const ChromaBlendStage& stage);
