// Multi-frame blending (WFB): makes one frame of a burst. The first one is the base. The others take part
// where they show the same, which is decided for blocks of 8x8 pixels.
#pragma once
#include <span>
#include <vector>

#include "core/image.h"
#include "engines/enhance/sensor_noise.h"
#include "engines/registration/aligned_frame.h"

struct BlendSettings {
    float noise_threshold;   // of the squared difference of blocks, in variances of their noise
    float shift_threshold;   // how far local detail raises it, for small shifts
    float noise_variance;

    BlendSettings(int deghost_strength, const SensorNoise& noise);
};

void log_wfb_settings(const BlendSettings& settings);

ZelSize blocks_of(ZelSize picture);

// The weights of all frames but the base, a sample for each block, from 0 to weight_one(frames). `luma` has
// the mean of each block, from 0 to 1, with the half level that a warp took; that of the base comes first,
// and is rounded in place.
int weight_one(size_t frames);
std::vector<Image<uint8_t>> blend_weights(std::span<const Plane<float>> luma, const BlendSettings& settings,
                                          Plane<float> variance);

// How many levels noise makes pixels differ between frames at most, from the same means, where weights tell
// that frames show the same
int most_noise(std::span<const Plane<float>> luma, const std::vector<Image<uint8_t>>& weights);

// All frames and the output have one size. `variance` has a sample for each block: what noise is left there.
void blend(std::span<const AlignedFrame> frames, const BlendSettings& settings, Nv12<uint8_t> out,
           Plane<float> variance);
