// What light the scene had, found from several exposures.
#pragma once
#include <vector>

#include "engines/merge/chroma_blend.h"

// How much an exposure counts against the darker ones, by the code of its brightest channel, on straight
// lines from point to point: ChromaBlendStage::weights ends its ramp at a power of two, this one at
// `high_thr`.
std::array<uint8_t, 256> weights_by_points(const ChromaBlendStage& stage);

// How 2 to 5 exposures are blended where nothing is tuned: a stage for each two that follow one another
std::vector<ChromaBlendStage> ko_qv_chroma_blend_default_config(int exposures);

// In red, green and blue, from up to five exposures; 1023 is white in the last one. Their weights go by
// points, in whole numbers by the ramps of the image-processing unit.
void ko_qv_irradiance_map_creation(std::span<const Nv12<const uint8_t>> exposures,
                                   std::span<const ChromaBlendStage> stages, const GammaCurves& gamma,
                                   Arithmetic arithmetic, const std::array<Plane<uint16_t>, 3>& map);
