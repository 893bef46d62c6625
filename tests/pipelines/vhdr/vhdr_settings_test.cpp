#include "pipelines/vhdr/vhdr_settings.h"

#include <gtest/gtest.h>

#include "core/error.h"
#include "engines/enhance/tone_mapping.clh"
#include "scenes/video.h"

namespace {
TEST(VhdrSettings, MergeLimitsFollowTheExposures) {
    const struct {
        const char* name;
        MergeTuning tuning;
        float ratio, white, blend_from, blend_width;
    } cases[] = {
        {"defaults", {}, 4, 65535, 25700, 39835},
        {"equal exposures", {}, 1, 65535, 25700, 39835},
        {"equal blend limits", {229, 229}, 4, 58853, 58853, 1 / 256.0f},
    };
    for (const auto& c : cases) {
        const MergeLimits limits = merge_limits(c.tuning, c.ratio);
        EXPECT_FLOAT_EQ(limits.to_short, 1 / c.ratio) << c.name;
        EXPECT_FLOAT_EQ(limits.white, c.white) << c.name;
        EXPECT_NEAR(limits.blend_from, c.blend_from, 0.01) << c.name;
        EXPECT_FLOAT_EQ(1 / limits.blend_slope, c.blend_width) << c.name;
    }
}

TEST(VhdrSettings, LevelsThatDoNotExistAreRefused) {
    ko_vhdr_config config = srgb_video(4);
    for (const int coarsest : {-1, 1, 7, 256 + 7}) {
        config.gae_pyr_high = coarsest;
        EXPECT_THROW(VhdrSettings().apply(&config), Error) << coarsest;
    }
    config.gae_pyr_high = 256 + 6;   // The lowest byte counts.
    VhdrSettings settings;
    settings.apply(&config);
    EXPECT_EQ(settings.motion.pyr_high, 6);
}

TEST(VhdrSettings, DefaultTonesOfGrey) {
    const ToneCurves curves = tone_curves(default_tones());
    const DevicePlane plane{0, 2, 2, 2}, colour{0, 1, 1, 1};
    for (const auto& [grey, luma] : {std::pair<uint16_t, int>{0, 0}, {32768, 1629}, {65535, 2047}}) {
        uint16_t colours[2][3][pixels_at_once], y[4], u, v;
        for (auto& row : colours)
            for (auto& colour : row) std::fill(std::begin(colour), std::end(colour), grey);
        map_tones(colours, &curves, {{y, plane}, {&u, colour}, {&v, colour}}, 0, 0);
        for (const uint16_t sample : y) EXPECT_EQ(sample, luma) << grey;
        EXPECT_EQ(u, 1024) << grey;
        EXPECT_EQ(v, 1024) << grey;
    }
}
}
