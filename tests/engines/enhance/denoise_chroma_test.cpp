#include "engines/enhance/denoise_chroma.h"

#include <gtest/gtest.h>

#include "scenes/picture.h"
#include "tests/support/floats.h"
#include "tests/support/noise.h"
#include "tests/support/same_samples.h"

namespace {
constexpr SensorNoise sensor{26 * 1.52588e-5f, -33 * 3.05176e-5f, 32}, perfect_sensor{0, 0, 32};

Image<uint8_t> denoised(const Nv12Image& picture, const SensorNoise& s = sensor) {
    const float noise = s.slope ? 4e-5f : 0;
    const Image<float> variance = picture_of<float>(
        {(picture.luma->width + 7) / 8, (picture.luma->height + 7) / 8}, [=](int, int) { return noise; });
    Image<uint8_t> out(picture.chroma->size());
    denoise_chroma(picture, variance, DenoiseChromaSettings(255, 128, s), out);
    return out;
}

// The filter as it is defined
Image<uint8_t> expected(const Nv12Image& picture, const Floats& variance, const DenoiseChromaSettings& s) {
    const int width = (picture.luma->width + 3) / 4, height = (picture.luma->height + 3) / 4;
    const auto reduced = [&](const Floats& src, float step) {
        const Floats plane = resampled(src, step, width, height, cubic_convolution);
        return floats_of(width, height, [&](int x, int y) { return on_grid(plane.at(x, y), 8, 8); });
    };
    const Floats luma = reduced(floats_of(picture.luma), 4),
                 noise = resampled(variance, 0.5f, width, height, triangle);
    const Floats colours[] = {reduced(floats_of(picture.chroma, 0, 2), 2),
                              reduced(floats_of(picture.chroma, 1, 2), 2)};
    const auto square = [](float v) { return v * v; };
    const auto smooth = [&](const Floats& colour) {
        return floats_of(width, height, [&](int x, int y) {
            const auto differ = [&](const Floats& plane, int i, int j) {
                return plane.at(x + i, y + j) - plane.at(x, y);
            };
            const float grey =
                std::exp(-square(luma.at(x, y)) / 2 -
                         (square(colours[0].at(x, y) - 0.5f) + square(colours[1].at(x, y) - 0.5f)) / 0.08f);
            const float push = (1 - grey) * s.edge_enhancement, spread = noise.at(x, y) / 16 * 2;
            float sum = 0, weights = 0;
            for (int j = -3; j <= 3; ++j)
                for (int i = -3; i <= 3; ++i) {
                    const float near = std::exp(-(i * i + j * j) / (spread * square(s.distance)));
                    const float like =
                        std::exp(-square(differ(luma, i, j)) / (spread * square(s.luma)) -
                                 (square(differ(colours[0], i, j)) + square(differ(colours[1], i, j))) /
                                     (spread * square(s.chroma)));
                    const float weight = near * (like * (1 + push) - push);
                    sum += differ(colour, i, j) * weight;
                    weights += std::abs(weight);
                }
            return on_grid(colour.at(x, y) + sum / weights, 8, 8);
        });
    };
    const Plane<const uint8_t> chroma = picture.chroma;
    const auto enlarged = [&](const Floats& src) {
        return resampled(src, 0.5f, chroma.width / 2, chroma.height, cubic_convolution);
    };
    const Floats out[] = {enlarged(smooth(colours[0])), enlarged(smooth(colours[1]))};
    return picture_of<uint8_t>(chroma.size(), [&](int x, int y) { return code_of(out[x % 2].at(x / 2, y)); });
}

TEST(DenoiseChroma, EqualsTheDefinition) {
    for (const ZelSize size : {ZelSize{1100, 20}, ZelSize{131, 77}, ZelSize{2, 2}})
        for (const int strength : {40, 255}) {
            const Nv12Image picture = still_life(size, 0.02f, 3);
            const auto noise = [](int x, int y) { return 1e-5f * (1 + x % 5 + y % 3); };
            const ZelSize blocks{(size.width + 7) / 8, (size.height + 7) / 8};
            const Image<float> variance = picture_of<float>(blocks, noise);
            const DenoiseChromaSettings settings(strength, 255, sensor);
            Image<uint8_t> out(picture.chroma->size());
            denoise_chroma(picture, variance, settings, out);
            EXPECT_TRUE(
                same_samples(out, expected(picture, floats_of(blocks.width, blocks.height, noise), settings)))
                << size.width << ", " << strength;
        }
}

// Colour that grows along both axes must neither move nor mix between the channels.
TEST(DenoiseChroma, GradientsStayInPlace) {
    for (const ZelSize size : {ZelSize{160, 120}, ZelSize{131, 77}}) {
        Nv12Image picture(size);
        picture.luma = picture_of<uint8_t>(size, [](int x, int y) { return 60 + x / 4 + y / 4; });
        picture.chroma = picture_of<uint8_t>(picture.chroma->size(),
                                             [](int x, int y) { return x % 2 ? 170 - x / 4 : 90 + y; });
        for (const SensorNoise& noise : {sensor, perfect_sensor}) {
            const Image<uint8_t> found = denoised(picture, noise);
            for (int y = 8; y < found->height - 8; ++y)
                for (int x = 16; x < found->width - 16; ++x)
                    ASSERT_NEAR(found->row(y)[x], picture.chroma->row(y)[x], 1) << x << ", " << y;
        }
    }
}

TEST(DenoiseChroma, NoiseGoesAndEdgesStay) {
    const ZelSize size{200, 200};
    const auto level = [](int x) {
        return x < 50 ? 100 : 150;
    };   // an edge in the middle of a picture of 100 pairs
    Nv12Image picture(size);
    Noise noise;
    picture.luma = picture_of<uint8_t>(size, [](int x, int) { return x < 100 ? 60 : 180; });
    picture.chroma = picture_of<uint8_t>(
        picture.chroma->size(), [&](int x, int) { return level(x / 2) + noise.sample<uint32_t>() % 7 - 3; });
    const Image<uint8_t> found = denoised(picture);
    for (int y = 0; y < 100; ++y)
        for (int x = 0; x < 200; ++x)
            ASSERT_NEAR(found->row(y)[x], level(x / 2), std::abs(x / 2 - 50) > 4 ? 2 : 40) << x << ", " << y;
}
}
