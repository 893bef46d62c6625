#include "engines/enhance/blend.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numeric>
#include <vector>

#include "tests/support/picture.h"

namespace {
// The blend as it is defined, in floating-point planes with white at 1. Every faster form must give the same
// bytes.
using Samples = std::vector<float>;
struct Floats {
    int width, height;
    Samples samples;
    float at(int x, int y) const {
        return samples[std::clamp(y, 0, height - 1) * width + std::clamp(x, 0, width - 1)];
    }
};
Floats make(int width, int height, const std::function<float(int x, int y)>& formula) {
    Floats plane{width, height, {}};
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) plane.samples.push_back(formula(x, y));
    return plane;
}
float on_grid(float value, int bits, int fraction_bits) {
    const float steps = 1 << fraction_bits;
    return std::clamp(std::nearbyint(value * steps), 0.0f, static_cast<float>((1 << bits) - 1)) / steps;
}
float triangle(float distance) { return std::max(0.0f, 1 - std::abs(distance)); }

Floats reduced(const Floats& src, int factor) {
    return make((src.width + factor - 1) / factor, (src.height + factor - 1) / factor, [&](int x, int y) {
        float sum = 0;
        for (int j = 0; j < 2 * factor; ++j)
            for (int i = 0; i < 2 * factor; ++i)
                sum += triangle((i + 0.5f) / factor - 1) * triangle((j + 0.5f) / factor - 1) *
                       src.at(x * factor - factor / 2 + i, y * factor - factor / 2 + j);
        return sum / (factor * factor);
    });
}
Floats enlarged(const Floats& src, int factor, int width, int height) {
    return make(width, height, [&](int x, int y) {
        const float u = (x - (factor - 1) / 2.0f) / factor, v = (y - (factor - 1) / 2.0f) / factor;
        float sum = 0;
        for (int j = 0; j < 2; ++j)
            for (int i = 0; i < 2; ++i) {
                const int column = static_cast<int>(std::floor(u)) + i,
                          row = static_cast<int>(std::floor(v)) + j;
                sum += triangle(column - u) * triangle(row - v) * src.at(column, row);
            }
        return sum;
    });
}
Floats window(const Floats& src, int width, const std::function<float(const Samples&)>& combine) {
    return make(src.width, src.height, [&](int x, int y) {
        Samples samples;
        for (int j = -(width / 2); j <= width / 2; ++j)
            for (int i = -(width / 2); i <= width / 2; ++i) samples.push_back(src.at(x + i, y + j));
        return combine(samples);
    });
}
float mean(const Samples& s) { return std::accumulate(s.begin(), s.end(), 0.0f) / s.size(); }
float variance(const Samples& s) {
    float squares = 0;
    for (float sample : s) squares += sample * sample;
    return squares / s.size() - mean(s) * mean(s);
}

Nv12Image blended(const std::vector<Nv12Image>& frames, const BlendSettings& settings, Floats& noise_left) {
    const Plane<const uint8_t> luma = frames[0].luma, chroma = frames[0].chroma;
    const int headroom = static_cast<int>(std::ceil(std::log2(frames.size() + 1)));
    const float noise = settings.noise_threshold * 2 * settings.noise_variance / 64;
    const float detail_weight = settings.shift_threshold / noise;
    const auto plane_of = [](Plane<const uint8_t> p) {
        return make(p.width, p.height, [&](int x, int y) { return p.row(y)[x] / 256.0f; });
    };

    const Floats base = reduced(plane_of(luma), 8);
    const Floats base_detail = window(base, 3, variance);
    Floats sum = plane_of(luma), colour = plane_of(chroma),
           weights = make(base.width, base.height, [](int, int) { return 1.0f; });
    for (size_t i = 1; i < frames.size(); ++i) {
        const Floats frame = reduced(plane_of(frames[i].luma), 8), detail = window(frame, 3, variance);
        Floats map = make(base.width, base.height, [&](int x, int y) {
            const float difference = frame.at(x, y) - on_grid(base.at(x, y), 16, 16);
            const float allowed = std::min(on_grid(base_detail.at(x, y) * detail_weight, 16, 8),
                                           detail.at(x, y) * detail_weight);
            return (allowed + 1) * noise >= difference * difference ? 1.0f : 0.0f;
        });
        map = window(map, 3, [](const Samples& s) { return mean(s) > 0.5f ? 1.0f : 0.0f; });
        map = window(map, 9, [](const Samples& s) { return *std::min_element(s.begin(), s.end()); });
        map = window(map, 7, [](const Samples& s) { return *std::max_element(s.begin(), s.end()); });
        map = window(map, 3, [&](const Samples& s) { return on_grid(mean(s), 8, 8 - headroom); });
        const Floats luma_weight = enlarged(map, 8, luma.width, luma.height);
        const Floats chroma_weight = enlarged(map, 4, chroma.width / 2, chroma.height);
        sum = make(luma.width, luma.height, [&](int x, int y) {
            return on_grid(frames[i].luma->row(y)[x] / 256.0f * luma_weight.at(x, y) + sum.at(x, y), 16,
                           16 - headroom);
        });
        colour = make(chroma.width, chroma.height, [&](int x, int y) {
            return on_grid(
                frames[i].chroma->row(y)[x] / 256.0f * chroma_weight.at(x / 2, y) + colour.at(x, y), 16,
                16 - headroom);
        });
        weights =
            make(base.width, base.height, [&](int x, int y) { return weights.at(x, y) + map.at(x, y); });
    }
    const Floats luma_weight = enlarged(weights, 8, luma.width, luma.height);
    const Floats chroma_weight = enlarged(weights, 4, chroma.width / 2, chroma.height);
    noise_left = make(base.width, base.height, [&](int x, int y) {
        const float w = weights.at(x, y);
        return settings.noise_variance / ((0.15f * w + 0.85f) * w);
    });
    const auto code = [](float value) { return static_cast<uint8_t>(on_grid(value, 8, 8) * 256); };
    Nv12Image out(luma.size());
    out.luma = picture_of<uint8_t>(luma.size(),
                                   [&](int x, int y) { return code(sum.at(x, y) / luma_weight.at(x, y)); });
    out.chroma = picture_of<uint8_t>(
        chroma.size(), [&](int x, int y) { return code(colour.at(x, y) / chroma_weight.at(x / 2, y)); });
    return out;
}

TEST(Blend, EqualsTheDefinition) {
    const BlendSettings settings(128, {26 * 1.52588e-5f, -33 * 3.05176e-5f, 32});
    for (const ZelSize size : {ZelSize{200, 136}, ZelSize{131, 77}, ZelSize{2, 2}})
        for (int count : {1, 2, 4}) {
            std::vector<Nv12Image> frames;
            for (int i = 0; i < count; ++i) frames.push_back(still_life(size, 0.012f, 5 + i, 60 + 30 * i));
            const std::vector<Nv12<const uint8_t>> views(frames.begin(), frames.end());
            Nv12Image out(size);
            const Image<float> noise_left(blocks_of(size));
            blend(views, settings, out, noise_left);
            Floats expected_noise;
            const Nv12Image expected = blended(frames, settings, expected_noise);
            EXPECT_TRUE(out.luma == expected.luma) << size.width << ", " << count;
            EXPECT_TRUE(out.chroma == expected.chroma) << size.width << ", " << count;
            EXPECT_FLOAT_EQ(noise_left->row(0)[0], expected_noise.at(0, 0));
        }
}

// The sensor's model passes through 0 near a gain of 2.5.
TEST(Blend, SettingsAreFiniteAtEveryGain) {
    for (float gain = 0; gain < 256; gain += 1 / 256.0f) {
        const BlendSettings settings(128, {26 * 1.52588e-5f, -33 * 3.05176e-5f, gain});
        ASSERT_TRUE(std::isfinite(settings.noise_threshold) && settings.noise_variance > 0) << gain;
    }
}
}
