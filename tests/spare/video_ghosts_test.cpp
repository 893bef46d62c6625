#include "spare/video_ghosts.h"

#include <gtest/gtest.h>

#include "scenes/picture.h"

namespace {
constexpr ZelSize size{16, 8};

VideoColours grey(const Image<uint16_t>& plane) { return {plane, plane, plane}; }

// One block that is bright in the long exposure alone
TEST(VideoGhosts, GrowByABlockAndFade) {
    const auto long_one =
        picture_of<uint16_t>(size, [](int x, int y) { return x / 2 == 3 && y / 2 == 2 ? 60000 : 20000; });
    const auto short_one = picture_of<uint16_t>(size, [](int, int) { return 0; });
    const Image<uint16_t> map = calculate_ghost_map_cpu(grey(short_one), grey(long_one), {}, 4);
    const int ninths[] = {0, 3, 6, 9, 6, 3, 0, 0, 0};   // in its row
    for (int x = 0; x < 8; ++x) {
        EXPECT_EQ(map->row(4)[2 * x], 65535 * ninths[x] / 9) << x;
        EXPECT_NEAR(map->row(4)[2 * x + 1], 65535 * (ninths[x] + ninths[x + 1]) / 18, 1) << x;
    }
    EXPECT_EQ(map->row(0)[6], 65535 / 3);
}

TEST(VideoGhosts, ShortExposuresAreDarkByDegrees) {
    const auto middle = [](int dark, int bright, VideoGhostTuning tuning, float ratio) {
        const auto short_one = picture_of<uint16_t>(size, [&](int, int) { return dark; });
        const auto long_one = picture_of<uint16_t>(size, [&](int, int) { return bright; });
        return int(calculate_ghost_map_cpu(grey(short_one), grey(long_one), tuning, ratio)->row(4)[8]);
    };
    const struct {
        const char* name;
        int dark, bright;
        VideoGhostTuning tuning;
        float ratio;
        int expected;
    } cases[] = {
        {"black", 0, 65535, {}, 4, 65535},
        {"half way", 3951, 65535, {}, 4, 32771},
        {"the same half way", 15806, 65535, {}, 1, 32766},
        {"as bright as the limit", 7903, 65535, {}, 4, 0},
        {"the long one isn't bright", 0, 31611, {}, 4, 0},
        {"no softness, at the limit", 7902, 65535, {.mrg_dg_softness = 0}, 4, 65535},
        {"no softness, beyond it", 7903, 65535, {.mrg_dg_softness = 0}, 4, 0},
        {"sensitive", 12000, 65535, {.mrg_dg_sens = 255, .mrg_dg_softness = 10}, 4, 65535},
    };
    for (const auto& c : cases)
        EXPECT_NEAR(middle(c.dark, c.bright, c.tuning, c.ratio), c.expected, 4) << c.name;
}
}
