#include "engines/enhance/denoise_chroma.h"

#include <gtest/gtest.h>

#include "tests/support/noise.h"
#include "tests/support/picture.h"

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
