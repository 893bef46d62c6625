// Contrast and detail enhancement (SCE): lifts dark tones, strengthens detail and calms flat areas. Colours
// follow.
#pragma once
#include <array>

#include "core/view.h"
#include "engines/enhance/sce_settings.h"

// How dark a scene is: not at all up to 0, entirely from 1 on
double darkness_of(Plane<const uint8_t> luma);
// The tuned `gce_p`, or down to 0.1 in dark scenes: these are lifted more.
float gce_p_for(Plane<const uint8_t> luma, float gce_p);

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
