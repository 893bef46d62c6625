// Contrast and detail enhancement (SCE): lifts dark tones, strengthens detail and calms flat areas. Colours
// follow.
#pragma once
#include <array>

#include "core/view.h"
#include "engines/enhance/sce_settings.h"

// Whether nearly all tones are dark. These are lifted more.
bool ko_qv_sce_is_scene_dark(Plane<const uint8_t> luma);
inline constexpr float dark_scene_gce_p = 0.1f;

// The new levels of a picture without its detail, and the factor that takes levels and detail there
struct SceCurve {
    explicit SceCurve(const ko_qv_sce_settings& settings);
    std::array<uint8_t, 256> level;
    std::array<int16_t, 256> gain;   // in 4096ths
};

// Enhances the picture in place.
void ko_qv_sce(const ko_qv_sce_settings& settings, Nv12<uint8_t> picture);

// One row of colours, whose luma went from `before` to `after`
void saturate(float chroma_sat, const uint8_t* before, const uint8_t* after, uint8_t* chroma, int count);
