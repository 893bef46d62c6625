// Spatial noise reduction (SFNR) of luma: smooths flat areas, and edges along their own direction.
#pragma once
#include "core/view.h"
#include "engines/enhance/denoise_strengths.clh"

struct DenoiseLumaSettings : DenoiseLumaStrengths {
    explicit DenoiseLumaSettings(int luma_nr_strength);
};
void log_sfnr_luma_settings(const DenoiseLumaSettings& settings);

// `variance` is that of the noise, a sample for each 8x8 pixels.
void denoise_luma(Plane<const uint8_t> src, Plane<const float> variance, const DenoiseLumaSettings& settings,
                  Plane<uint8_t> out);
