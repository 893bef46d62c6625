// Planes in which filters are defined sample by sample, with white at 1. Every faster form must give the same
// bytes.
#pragma once
#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "core/view.h"

struct Floats {
    int width, height;
    std::vector<float> samples;
    float at(int x, int y) const {
        return samples[std::clamp(y, 0, height - 1) * width + std::clamp(x, 0, width - 1)];
    }
};
inline Floats floats_of(int width, int height, const std::function<float(int x, int y)>& formula) {
    Floats plane{width, height, {}};
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) plane.samples.push_back(formula(x, y));
    return plane;
}
// Every `step`th sample from `first` on
inline Floats floats_of(Plane<const uint8_t> p, int first = 0, int step = 1) {
    return floats_of(p.width / step, p.height,
                     [&](int x, int y) { return p.row(y)[x * step + first] / 256.0f; });
}

inline float on_grid(float value, int bits, int fraction_bits) {
    const float steps = 1 << fraction_bits;
    return std::clamp(std::nearbyint(value * steps), 0.0f, static_cast<float>((1 << bits) - 1)) / steps;
}
inline uint8_t code_of(float value) { return static_cast<uint8_t>(on_grid(value, 8, 8) * 256); }

inline float triangle(float distance) { return std::max(0.0f, 1 - std::abs(distance)); }
inline float cubic_convolution(float distance) {
    const float t = std::abs(distance);
    return t <= 1   ? 1 - 2.5f * t * t + 1.5f * t * t * t
           : t <= 2 ? 2 - 4 * t + 2.5f * t * t - 0.5f * t * t * t
                    : 0;
}

// A new sample for every `step` old ones; less than 1 enlarges. The kernel reaches no further than 2.
inline Floats resampled(const Floats& src, float step, int width, int height, float (*kernel)(float)) {
    const float stretch = std::max(step, 1.0f);
    const auto sum_around = [&](int i, const auto& sample) {
        const float centre = (i + 0.5f) * step - 0.5f;
        float sum = 0;
        for (int k = std::ceil(centre - 2 * stretch); k < centre + 2 * stretch; ++k)
            sum += kernel((k - centre) / stretch) * sample(k);
        return sum / stretch;
    };
    const Floats across = floats_of(
        width, src.height, [&](int x, int y) { return sum_around(x, [&](int k) { return src.at(k, y); }); });
    return floats_of(width, height,
                     [&](int x, int y) { return sum_around(y, [&](int k) { return across.at(x, k); }); });
}
