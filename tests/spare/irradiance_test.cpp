#include "spare/irradiance.h"

#include <gtest/gtest.h>

#include "scenes/picture.h"
#include "scenes/room.h"
#include "tests/support/same_samples.h"

namespace {
struct Light {
    explicit Light(ZelSize size)
        : channels{Image<uint16_t>(size), Image<uint16_t>(size), Image<uint16_t>(size)} {}
    operator std::array<Plane<uint16_t>, 3>() const { return {channels[0], channels[1], channels[2]}; }
    const Image<uint16_t> channels[3];
};

TEST(ChromaMask, LinesEndAtTheUpperThreshold) {
    const std::array<uint8_t, 256> weights = weights_by_points({80, 120, 255, 55});
    const std::pair<int, int> points[] = {{0, 255}, {80, 255}, {90, 205}, {112, 95}, {120, 55}, {255, 55}};
    for (const auto& [code, weight] : points) EXPECT_EQ(weights[code], weight) << code;
}

TEST(Irradiance, BrightExposuresCountByPointsOrByTheUnitsRamp) {
    constexpr ZelSize size{64, 48};
    const GammaCurves gamma(srgb_table());
    const auto grey = [&](uint8_t code) {
        Nv12Image picture = flat(size, 128);
        for (int y = 0; y < size.height; ++y) std::fill_n(picture.luma->row(y), size.width, code);
        return picture;
    };
    const Nv12Image black = grey(0), bright = grey(190);
    const Nv12<const uint8_t> frames[] = {black, bright};
    // Of 190: 65 on the line, 0 beyond the ramp, which ends at 129
    const ChromaBlendStage stages[] = {{1, 255, 255, 0}};
    const Light light(size);
    ko_qv_irradiance_map_creation(frames, stages, gamma, Arithmetic::single_precision, light);
    EXPECT_EQ(light.channels[1]->row(5)[7], std::lround(gamma.linear[190] * 65 / 256.0));
    ko_qv_irradiance_map_creation(frames, stages, gamma, Arithmetic::whole_numbers, light);
    EXPECT_EQ(light.channels[1]->row(5)[7], 0);
    // Only white counts: one such pixel gives the grey ones beside it no weight.
    bright.luma->row(5)[0] = 255;
    const ChromaBlendStage rising[] = {{200, 250, 0, 255}};
    for (const Arithmetic arithmetic : {Arithmetic::single_precision, Arithmetic::whole_numbers}) {
        ko_qv_irradiance_map_creation(frames, rising, gamma, arithmetic, light);
        EXPECT_EQ(light.channels[1]->row(5)[0], gamma.linear[255]);
        EXPECT_EQ(light.channels[1]->row(5)[7], 0);
    }
}

TEST(Irradiance, ExposuresAreBroughtToOneScale) {
    constexpr ZelSize size{301, 200};
    const GammaCurves gamma(srgb_table());
    const Surfaces surfaces(3);
    const auto exposure = [&](double stops) {
        return rendered(size, {}, [&](double x, double y) { return srgb(surfaces(x, y) * 1.2f, stops); });
    };
    const Nv12Image dark = exposure(-2), bright = exposure(0);
    const Light alone(size), pair(size);
    const Nv12<const uint8_t> frames[] = {dark, bright, bright, bright, bright, bright};
    const ChromaBlendStage first_alone[] = {{0, 1, 0, 0}};
    for (const Arithmetic arithmetic : {Arithmetic::single_precision, Arithmetic::whole_numbers}) {
        ko_qv_irradiance_map_creation({frames, 1}, first_alone, gamma, arithmetic, alone);
        ko_qv_irradiance_map_creation({frames, 2}, first_alone, gamma, arithmetic, pair);
        for (const int x : {0, 50, 300}) {
            const double green = alone.channels[1]->row(199)[x];
            EXPECT_NEAR(pair.channels[1]->row(199)[x], 4 * green, 0.2 * green) << x;
        }
        ko_qv_irradiance_map_creation({frames + 1, 1}, {}, gamma, arithmetic, alone);
        for (int count = 2; count <= 5; ++count) {
            ko_qv_irradiance_map_creation({frames + 1, size_t(count)},
                                          ko_qv_chroma_blend_default_config(count), gamma, arithmetic, pair);
            for (int c = 0; c < 3; ++c)
                EXPECT_TRUE(same_samples(pair.channels[c], alone.channels[c])) << count;
        }
    }
}
}
