// Gives a composed luma its colour, from the exposures that show it best.
#pragma once
#include <span>

#include "core/blocks.h"
#include "engines/merge/gamma_curves.h"

// How much of the next exposure's colour is taken, by the code of its brightest channel
struct ChromaBlendStage {
    int low_thr, high_thr;   // the transition; high_thr is larger
    int low_weight, high_weight;

    std::array<uint8_t, 256> weights() const;
};
// For three exposures, from dark to bright. Both tuning values are 0 to 255.
struct ChromaBlendSettings {
    ChromaBlendSettings(int highlights_sat, int transient_width);
    ChromaBlendStage stages[2];
};

// The colour of one exposure at the luminance of the composed picture, in linear light
void set_luminance(const RgbBlocks<uint8_t>& exposure, const YuvBlocks& composed, const GammaCurves& gamma,
                   RgbBlocks<uint16_t>& colour);

// `picture` holds the composed luma. The exposures have its size.
void ko_qv_chroma_blend_host(std::span<const Nv12<const uint8_t>, 3> exposures,
                             const ChromaBlendSettings& settings, const GammaCurves& gamma,
                             Nv12<uint8_t> picture);
