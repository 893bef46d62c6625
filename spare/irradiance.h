// What light the scene had, found from several exposures.
#pragma once
#include "engines/merge/chroma_blend.h"

// In red, green and blue, from up to three exposures; 1023 is white in the last one.
void ko_qv_irradiance_map_creation(std::span<const Nv12<const uint8_t>> exposures,
                                   const ChromaBlendSettings& settings, const GammaCurves& gamma,
                                   Arithmetic arithmetic, const std::array<Plane<uint16_t>, 3>& map);
