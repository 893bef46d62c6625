// Spatial noise reduction (SFNR) of colour: smooths it among neighbours that look alike, at a quarter of the
// picture's size.
#pragma once
#include "core/view.h"
#include "engines/enhance/denoise_strengths.clh"
#include "engines/enhance/sensor_noise.h"

struct DenoiseChromaSettings : DenoiseChromaStrengths {
    DenoiseChromaSettings(int chroma_nr_strength, int enhancement_strength, const SensorNoise& noise);
};
void log_sfnr_chroma_settings(const DenoiseChromaSettings& settings);

// `variance` is that of the noise, a sample for each 8x8 pixels of luma.
void denoise_chroma(Nv12<const uint8_t> src, Plane<const float> variance,
                    const DenoiseChromaSettings& settings, Plane<uint8_t> out);
