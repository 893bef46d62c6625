// Gives a composed luma its colour, from the exposures that show it best.
#pragma once
#include <bit>
#include <span>

#include "core/arithmetic.clh"
#include "core/view.h"
#include "engines/merge/gamma_curves.h"

// How much of the next brighter exposure's colour is taken, by the code of its pixel's brightest channel:
// low_weight up to low_thr, high_weight behind the ramp
struct ChromaBlendStage {
    int low_thr, high_thr;   // the transition; high_thr is larger
    int low_weight, high_weight;

    // Weights change along a ramp of 2^ramp_log2 codes, the longest that fits into the transition.
    int ramp_log2() const { return std::bit_width(static_cast<unsigned>(high_thr - low_thr)) - 1; }
    int ramp_end() const { return low_thr + (1 << ramp_log2()); }
    std::array<uint8_t, 256> weights(Arithmetic arithmetic) const;
};
// For three exposures, from dark to bright. Both tuning values are 0 to 255.
struct ChromaBlendSettings {
    ChromaBlendSettings() = default;
    ChromaBlendSettings(int highlights_sat, int transient_width);
    ChromaBlendStage stages[2];   // the middle exposure over the dark one, then the bright one over both
};

// What the image-processing unit divides by: light is divided by i as light * at[i] / 2^14 * factor[i] / 16,
// where small numbers have more precision.
struct ko_qv_pwl_lut_reciprocal {
    std::array<uint16_t, 1025> at, factor;
    constexpr ko_qv_pwl_lut_reciprocal() : at{16383}, factor{16} {
        for (int i = 1; i <= 1024; ++i) {
            const int more_bits = (i > 2) + (i > 4) + (i > 8) + (i > 16);
            at[i] = std::min(((1 << (15 + more_bits)) + i) / (2 * i), 16383);
            factor[i] = 16 >> more_bits;
        }
    }
};

// `picture` holds the composed luma. The exposures have its size.
void ko_qv_chroma_blend_host(std::span<const Nv12<const uint8_t>, 3> exposures,
                             const ChromaBlendSettings& settings, const GammaCurves& gamma,
                             Arithmetic arithmetic, Nv12<uint8_t> picture);
