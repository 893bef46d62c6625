#include "engines/merge/blend.h"

#include <gtest/gtest.h>

#include <numeric>
#include <random>

#include "scenes/picture.h"
#include "tests/support/floats.h"
#include "tests/support/same_samples.h"

namespace {
using Samples = std::vector<float>;
Floats window(const Floats& src, int width, const std::function<float(const Samples&)>& combine) {
    return floats_of(src.width, src.height, [&](int x, int y) {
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

float lacking(const AlignedFrame& frame) { return frame.is_warped ? 0.5f / 256 : 0; }

// The blend as it is defined
Nv12Image blended(const std::vector<AlignedFrame>& frames, const BlendSettings& settings,
                  Floats& noise_left) {
    const Plane<const uint8_t> luma = frames[0].luma, chroma = frames[0].chroma;
    const int headroom = static_cast<int>(std::ceil(std::log2(frames.size() + 1)));
    const float noise = settings.noise_threshold * 2 * settings.noise_variance / 64;
    const float detail_weight = settings.shift_threshold / noise;
    const auto blocks = [](const AlignedFrame& frame) {
        const auto [width, height] = blocks_of(frame.luma.size());
        const Floats means = resampled(floats_of(frame.luma), 8, width, height, triangle);
        return floats_of(width, height, [&](int x, int y) { return means.at(x, y) + lacking(frame); });
    };

    std::vector<Image<float>> means;
    for (const AlignedFrame& frame : frames) {
        const Floats from = blocks(frame);
        means.push_back(
            picture_of<float>({from.width, from.height}, [&](int x, int y) { return from.at(x, y); }));
    }
    const std::vector<Plane<float>> luma_of_blocks(means.begin(), means.end());
    const int most =
        most_noise(luma_of_blocks, blend_weights(luma_of_blocks, settings, Image<float>(means[0]->size())));
    const auto without_change = [&](uint8_t sample, uint8_t of_base) {
        const int difference = sample - of_base, rest = std::max(2 * most - std::abs(difference), 0);
        return (of_base + std::clamp(difference, -rest, rest)) / 256.0f;
    };

    const Floats base = blocks(frames[0]);
    const Floats base_detail = window(base, 3, variance);
    Floats sum = floats_of(luma), colour = floats_of(chroma),
           weights = floats_of(base.width, base.height, [](int, int) { return 1.0f; }),
           lost = floats_of(base.width, base.height, [](int, int) { return 0.0f; });
    for (size_t i = 1; i < frames.size(); ++i) {
        const Floats frame = blocks(frames[i]), detail = window(frame, 3, variance);
        Floats map = floats_of(base.width, base.height, [&](int x, int y) {
            const float difference = frame.at(x, y) - on_grid(base.at(x, y), 16, 16);
            const float allowed = std::min(on_grid(base_detail.at(x, y) * detail_weight, 16, 8),
                                           detail.at(x, y) * detail_weight);
            return (allowed + 1) * noise >= difference * difference ? 1.0f : 0.0f;
        });
        map = window(map, 3, [](const Samples& s) { return mean(s) > 0.5f ? 1.0f : 0.0f; });
        map = window(map, 9, [](const Samples& s) { return *std::min_element(s.begin(), s.end()); });
        map = window(map, 7, [](const Samples& s) { return *std::max_element(s.begin(), s.end()); });
        map = window(map, 3, [&](const Samples& s) { return on_grid(mean(s), 8, 8 - headroom); });
        const Floats luma_weight = resampled(map, 1 / 8.0f, luma.width, luma.height, triangle);
        const Floats chroma_weight = resampled(map, 1 / 4.0f, chroma.width / 2, chroma.height, triangle);
        sum = floats_of(luma.width, luma.height, [&](int x, int y) {
            return on_grid(without_change(frames[i].luma.row(y)[x], luma.row(y)[x]) * luma_weight.at(x, y) +
                               sum.at(x, y),
                           16, 16 - headroom);
        });
        colour = floats_of(chroma.width, chroma.height, [&](int x, int y) {
            return on_grid(
                without_change(frames[i].chroma.row(y)[x], chroma.row(y)[x]) * chroma_weight.at(x / 2, y) +
                    colour.at(x, y),
                16, 16 - headroom);
        });
        weights =
            floats_of(base.width, base.height, [&](int x, int y) { return weights.at(x, y) + map.at(x, y); });
        lost = floats_of(base.width, base.height,
                         [&](int x, int y) { return lost.at(x, y) + lacking(frames[i]) * map.at(x, y); });
    }
    noise_left = floats_of(base.width, base.height, [&](int x, int y) {
        const float w = weights.at(x, y);
        return settings.noise_variance / ((0.15f * w + 0.85f) * w);
    });
    const auto normalised = [&](const Floats& sum, int channels) {
        const auto at_full_size = [&](const Floats& blocks) {
            return resampled(blocks, channels / 8.0f, sum.width / channels, sum.height, triangle);
        };
        const Floats weight = at_full_size(weights), missing = at_full_size(lost);
        return picture_of<uint8_t>({sum.width, sum.height}, [&](int x, int y) {
            return code_of((sum.at(x, y) + missing.at(x / channels, y)) / weight.at(x / channels, y));
        });
    };
    Nv12Image out(luma.size());
    out.luma = normalised(sum, 1);
    out.chroma = normalised(colour, 2);
    return out;
}

TEST(Blend, EqualsTheDefinition) {
    const BlendSettings settings(128, {26 * 1.52588e-5f, -33 * 3.05176e-5f, 32});
    for (const ZelSize size : {ZelSize{200, 136}, ZelSize{131, 77}, ZelSize{2, 2}})
        for (int count : {1, 2, 4}) {
            std::vector<Nv12Image> frames;
            for (int i = 0; i < count; ++i) frames.push_back(still_life(size, 0.012f, 5 + i, 60 + 30 * i));
            std::vector<AlignedFrame> views(frames.begin(), frames.end());
            for (int i = 2; i < count; ++i) views[i].is_warped = true;
            Nv12Image out(size);
            const Image<float> noise_left(blocks_of(size));
            blend(views, settings, out, noise_left);
            Floats expected_noise;
            const Nv12Image expected = blended(views, settings, expected_noise);
            EXPECT_TRUE(same_samples(out.luma, expected.luma)) << size.width << ", " << count;
            EXPECT_TRUE(same_samples(out.chroma, expected.chroma)) << size.width << ", " << count;
            EXPECT_FLOAT_EQ(noise_left->row(0)[0], expected_noise.at(0, 0));
        }
}

// Three frames of a grey scene, blended. `level` tells the luma of each one's pixels.
template <class Level> Nv12Image blended_burst(ZelSize size, const Level& level) {
    std::vector<Nv12Image> frames;
    for (int i = 0; i < 3; ++i) {
        frames.push_back(flat(size, 128));
        frames[i].luma = picture_of<uint8_t>(size, [&](int x, int y) {
            return std::floor(level(x, y, i) + (i ? 0 : 0.5f));   // Warps round down.
        });
    }
    Nv12Image out(size);
    blend(std::vector<AlignedFrame>{{frames[0], false}, {frames[1], true}, {frames[2], true}},
          {128, {26 * 1.52588e-5f, -33 * 3.05176e-5f, 24}}, out, Image<float>(blocks_of(size)));
    return out;
}

// A rope that swings before the sky stands beside itself in each frame. Blocks hardly show it.
TEST(Blend, ThinThingsThatMoveAppearOnce) {
    constexpr ZelSize size{320, 240};
    constexpr int rope = 101, step = 6;
    std::mt19937 random(1);
    std::normal_distribution<float> noise(0, 2);
    const Nv12Image out = blended_burst(size, [&](int x, int, int frame) {
        return (std::abs(x - rope - step * frame) < 2 ? 60 : 150) + noise(random);
    });
    for (int i = 0; i < 3; ++i) {
        double mean = 0;
        for (int y = 0; y < size.height; ++y) mean += out.luma->row(y)[rope + step * i];
        EXPECT_NEAR(mean / size.height, i ? 150 : 60, 1) << i;
    }
}

// Most of the picture is a sky with little noise, which tells nothing of the ground's.
TEST(Blend, TheGroundLosesItsNoiseBelowAQuietSky) {
    constexpr ZelSize size{320, 240};
    constexpr int horizon = 144, ground = 60;
    std::mt19937 random(1);
    std::normal_distribution<float> noise(0, 1);
    const Nv12Image out = blended_burst(size, [&](int, int y, int) {
        return y < horizon ? 180 + noise(random) : ground + 6 * noise(random);
    });
    double squares = 0;
    for (int y = horizon; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) squares += std::pow(out.luma->row(y)[x] - ground, 2);
    // Three frames leave 6 / sqrt(3).
    EXPECT_LT(std::sqrt(squares / size.width / (size.height - horizon)), 3.7);
}

// The first column shows a black border, say.
TEST(Blend, OneColumnOfBlocksDoesNotTellTheNoise) {
    const ZelSize blocks{64, 508};
    const Image<float> base = picture_of<float>(blocks, [](int, int) { return 0.5f; }),
                       other = picture_of<float>(blocks, [](int x, int) { return x ? 0.52f : 0.5f; });
    std::vector<Image<uint8_t>> weights;
    weights.push_back(picture_of<uint8_t>(blocks, [](int, int) { return 1; }));
    EXPECT_GT(most_noise(std::vector<Plane<float>>{base, other}, weights), 100);
}

// The sensor's model passes through 0 near a gain of 2.5.
TEST(Blend, SettingsAreFiniteAtEveryGain) {
    for (float gain = 0; gain < 256; gain += 1 / 256.0f) {
        const BlendSettings settings(128, {26 * 1.52588e-5f, -33 * 3.05176e-5f, gain});
        ASSERT_TRUE(std::isfinite(settings.noise_threshold) && settings.noise_variance > 0) << gain;
    }
}
}
