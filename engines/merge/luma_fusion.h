// The luma of three exposures becomes one (exposure fusion by Laplacian pyramids): at each level of their
// pyramids, it takes from every exposure the detail that this one shows well.
#pragma once
#include <algorithm>
#include <array>

#include "core/arithmetic.clh"
#include "engines/registration/pyramid.h"

// Defaults, and what the tuning makes of them
struct LumaBlendSettings {
    float shadows_weight = 0.6f, highlights_weight = 1;   // of the bright and of the dark exposure
    // Weights rise with an exposure's own luma: the middle one's from the low to the high knee of shadows,
    // the dark one's from half the low to half the high knee of highlights.
    int shadow_knee_low = 48, shadow_knee_high = 96;
    int highlight_knee_low = 176, highlight_knee_high = 256;
    int sharpen_levels = 4, sharpness = 0;   // of the finest levels; in sixteenths
};
// Each from 0 to 255
LumaBlendSettings ko_qv_luma_blend_tuning(int highlights, int mid_tones, int shadows, int sharpness);

// The same as tables: weights of the dark exposure and of the middle one, by their own luma. 8191 is 1.
struct ExposureWeights {
    ExposureWeights() = default;
    explicit ExposureWeights(const LumaBlendSettings& settings);

    // The gain of detail in a level, in sixteenths. The smallest level is brightness, not detail.
    int gain(int level, int smallest) const {
        return level < std::min(sharpen_levels, smallest) ? 16 + sharpness : 16;
    }
    // 1 / the largest weight of the bright exposure, which it has where the middle one is black
    float by_most_bright() const { return 1.0f / std::max(8191 - middle[0], 1); }

    std::array<int16_t, 256> dark, middle;
    int sharpen_levels, sharpness;
};

using Exposures = std::array<Plane<const uint8_t>, 3>;   // dark, middle, bright
// The pyramids of the exposures and of the result, from half their size on, lie in memory of this form.
PyramidLayout luma_pyramid_layout(ZelSize picture);
using LumaPyramids = std::array<Image<uint8_t>, 4>;

// All have the size of `out`, which lies in other memory. Gives the pyramids that it made on the way, for
// whoever looks for faults.
LumaPyramids ko_qv_luma_processing_host(const Exposures& exposures, const ExposureWeights& weights,
                                        Arithmetic arithmetic, Plane<uint8_t> out);
