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

TEST(Irradiance, ExposuresAreBroughtToOneScale) {
    constexpr ZelSize size{301, 200};
    const GammaCurves gamma(srgb_table());
    const Surfaces surfaces(3);
    const auto exposure = [&](double stops) {
        return rendered(size, {}, [&](double x, double y) { return srgb(surfaces(x, y) * 1.2f, stops); });
    };
    const Nv12Image dark = exposure(-2), bright = exposure(0);
    const Light alone(size), pair(size);
    const Nv12<const uint8_t> frames[] = {dark, bright, bright};
    for (const Arithmetic arithmetic : {Arithmetic::single_precision, Arithmetic::whole_numbers}) {
        ChromaBlendSettings first_alone;
        for (ChromaBlendStage& stage : first_alone.stages) stage = {0, 1, 0, 0};
        ko_qv_irradiance_map_creation({frames, 1}, first_alone, gamma, arithmetic, alone);
        ko_qv_irradiance_map_creation({frames, 2}, first_alone, gamma, arithmetic, pair);
        for (const int x : {0, 50, 300}) {
            const double green = alone.channels[1]->row(199)[x];
            EXPECT_NEAR(pair.channels[1]->row(199)[x], 4 * green, 0.2 * green) << x;
        }
        ko_qv_irradiance_map_creation({frames + 1, 1}, {195, 95}, gamma, arithmetic, alone);
        ko_qv_irradiance_map_creation({frames + 1, 2}, {195, 95}, gamma, arithmetic, pair);
        for (int c = 0; c < 3; ++c) EXPECT_TRUE(same_samples(pair.channels[c], alone.channels[c]));
    }
}
}
