// Ultra-low light: a burst of noisy frames becomes one clean frame.
#pragma once
#include <span>

#include "core/view.h"
#include "engines/enhance/sensor_noise.h"
#include "include/ko_qv.h"
#include "zel/core/operation.h"

// Tuning record 707, as it is stored, with the defaults of version 2
struct UllTuning {
    uint16_t level = 1;   // 0: the reference is the result
    uint8_t deghost_strength = 128, luma_nr_strength = 144, chroma_nr_strength = 255;
    uint8_t enhancement_strength = 128;
    // The sensor's noise, of white: slope * gain / 2^16 + offset / 2^15
    uint16_t noise_dev_slope = 26;
    int16_t noise_dev_offset = -33;

    SensorNoise noise(float gain) const {
        return {noise_dev_slope * 1.52588e-5f, noise_dev_offset * 3.05176e-5f, gain};
    }
};
static_assert(sizeof(UllTuning) == 10);

// A host's handle. Its versions, UllV1 and UllV2, are two ways to make the clean frame.
struct ko_qv_ull {
    ko_qv_ull(const UllTuning& tuning, ZelSize size, ZelInterpolation to_postview)
        : tuning(tuning), size(size), to_postview(to_postview) {}
    virtual ~ko_qv_ull() = default;

    // Which of so many frames the picture looks like, and shows where nothing is composed
    virtual size_t reference(const ko_qv_ull_runtime_config&, size_t /* frames */) const { return 0; }
    // All frames have the picture's size and are only read.
    virtual void compose(std::span<const Frame> frames, const ko_qv_ull_runtime_config& config,
                         Nv12<uint8_t> picture) const = 0;

    const UllTuning tuning;
    const ZelSize size;
    const ZelInterpolation to_postview;   // from the picture
};

inline float total_gain(const ko_qv_ull_runtime_config& config) {
    return config.gain_factor_1 * config.gain_factor_2;
}
