#include "pipelines/still/hdr.h"

#include <fenv.h>
#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include "core/error.h"
#include "core/frame.h"
#include "core/scale.h"
#include "platform/parallel.h"
#include "scenes/qvf.h"
#include "scenes/room.h"
#include "scenes/soft_ipu.h"
#include "scenes/system_folder.h"
#include "tests/pipelines/still/host.h"
#include "tests/support/same_samples.h"
#include "tests/support/threads.h"

namespace {
constexpr int width = 640, height = 480;

struct Hdr : testing::Test {
    Hdr() { ko_qv_init(&context, unit.functions(), nullptr, unit.memory()); }
    ~Hdr() {
        target = nullptr;
        ko_qv_uninit(context);
    }

    ko_qv_err compose(const Burst& burst, ko_qv_hdr* hdr) { return ::compose(hdr, burst, config); }
    ko_qv_err compose(const Burst& burst, const HdrTuning& tuning = {}) {
        ko_qv_hdr hdr(target, tuning);
        return compose(burst, &hdr);
    }

    const SystemFolder folder;
    SoftIpu unit;
    ko_qv_context* context;
    const std::vector<uint16_t> gamma = srgb_table();
    ko_qv_hdr_runtime_config config{gamma.data(), {}, 1024};
    HdrTarget target = hdr_cpu();
};

struct EveryHdr : Hdr, testing::WithParamInterface<int> {
    EveryHdr() {
        if (GetParam() == KO_QV_TARGET_REFERENCE) target = hdr_reference();
        if (GetParam() == KO_QV_TARGET_IPU) target = hdr_ipu(context, {width, height});
        if (GetParam() == KO_QV_TARGET_GPU) target = hdr_opencl(context);
    }
};
INSTANTIATE_TEST_SUITE_P(Target, EveryHdr,
                         testing::Values(KO_QV_TARGET_CPU, KO_QV_TARGET_IPU, KO_QV_TARGET_GPU,
                                         KO_QV_TARGET_REFERENCE));

Burst shifted_bracket(double dark, double bright) {
    return bracket(Room(width, height, 3), camera_motion(width, height, dark, 1),
                   camera_motion(width, height, bright, -2), 0, 1);
}

TEST_P(EveryHdr, ShowsWhatTheReferenceDoesNot) {
    const Room room(width, height, 3);
    const Burst burst = shifted_bracket(4, -5);
    ASSERT_EQ(compose(burst), 0);
    const RoomMeasures alone = measure(room, burst.frames[1], burst.frames[1]),
                       composed = measure(room, burst.frames[1], *burst.out);
    EXPECT_GT(composed.white_detail, alone.white_detail + 0.4);
    EXPECT_GT(composed.black_detail, alone.black_detail + 0.05);
    EXPECT_LT(composed.ghost, 0.05);
    EXPECT_LT(composed.chroma_error, 0.5);

    const std::vector<uint8_t> first = pixels(*burst.out);
    const ThreadLimit one(1);
    ASSERT_EQ(compose(burst), 0);
    EXPECT_TRUE(same_samples(*burst.out, first));
}

// White in the reference tells nothing of motion, and hides no ghosts.
TEST_P(EveryHdr, ASkyThatIsWhiteInTheReferenceIsShown) {
    const Surfaces surfaces(5);
    const auto light = [&](double x, double y) {
        const float height_above = static_cast<float>(1 - 2 * y / height);
        return height_above > 0 ? mix({5, 4.2f, 3.4f}, {0.9f, 1.6f, 3.2f}, height_above)
                                : surfaces(x, y) * 0.5f;
    };
    Burst burst(width, height, 3);
    for (int i = 0; i < 3; ++i)
        render([&](double x, double y) { return srgb(light(x, y), 2 * (i - 1)); },
               {camera_motion(width, height, 5 * (i - 1), 2 * (i - 1), 0.3 * (i - 1))}, burst.frames[i]);
    scale_postviews(burst);
    ASSERT_EQ(compose(burst), 0);
    double errors = 0;
    for (int y = 20; y < height / 2 - 20; ++y)
        for (int x = 20; x < width - 20; ++x)
            errors += std::abs(luma_at(*burst.out, x, y) - luma_at(burst.frames[0], x - 5, y - 2));
    EXPECT_LT(errors / (height / 2 - 40) / (width - 40), 5);
    // The camera moved, so that the dark exposure lacks a strip at the left. The sky goes on there, in
    // brightness and in colour, whose rows follow those of luma.
    for (int y = 20; y < height / 2 - 20; y += 10)
        for (const int row : {y, height + y / 2})
            EXPECT_NEAR(luma_at(*burst.out, 0, row), luma_at(*burst.out, 16, row), 6) << row;
}

// Where a sensor's red is cut off, cameras show a yellow that is paler than in the dark exposure. Nothing
// moved.
TEST_P(EveryHdr, ASunsetKeepsItsColours) {
    const Surfaces surfaces(5);
    const auto camera = [](Rgb light, double stops) {   // whose sensor sees pale colours
        constexpr float pale = 0.25f;
        const auto seen = [&](float c) {
            const float mean = (light.r + light.g + light.b) / 3;
            return std::min(static_cast<float>(std::exp2(stops)) * std::lerp(c, mean, pale), 1.0f);
        };
        const Rgb cut{seen(light.r), seen(light.g), seen(light.b)};
        const float mean = (cut.r + cut.g + cut.b) / 3;
        const auto shown = [&](float c) { return std::max((c - pale * mean) / (1 - pale), 0.0f); };
        return srgb({shown(cut.r), shown(cut.g), shown(cut.b)});
    };
    Burst burst(width, height, 3);
    for (int i = 0; i < 3; ++i)
        render(
            [&](double x, double y) {
                if (y > 0.6 * height) return camera(surfaces(x, y) * 0.5f, 2 * (i - 1));
                const auto from_sun = static_cast<float>(std::hypot(x - 320, y - 200) / 400);
                return camera(mix({4, 3.2f, 0.1f}, {1, 0.6f, 0.3f}, std::min(from_sun, 1.0f)), 2 * (i - 1));
            },
            {}, burst.frames[i]);
    scale_postviews(burst);
    ASSERT_EQ(compose(burst), 0);
    for (int y = 20; y < 0.6 * height - 20; y += 4)
        for (int x = 20; x < width - 20; x += 4)
            ASSERT_NEAR(luma_at(*burst.out, x, height + y / 2), luma_at(burst.frames[0], x, height + y / 2),
                        45)
                << x << ", " << y;
}

// Cameras show a lamp white that is too bright for them, whatever its colour. Nothing moved.
TEST_P(EveryHdr, ALampThatTurnsWhiteKeepsItsColour) {
    const struct {
        Rgb dark, middle;   // codes
        int lacks;          // the colour difference that is far below 128: 0 for blue, 1 for red
        int white_rows;     // at the top: many are a wall, which tells how white looks; few are another lamp
    } lamps[] = {{{0.13f, 1, 1}, {0.92f, 1, 1}, 1, 60},
                 {{0.87f, 0.87f, 0.16f}, {1, 1, 0.98f}, 0, 0},
                 {{0.87f, 0.87f, 0.16f}, {1, 1, 0.98f}, 0, 4}};
    const Surfaces surfaces(5);
    for (const auto& lamp : lamps) {
        Burst burst(width, height, 3);
        for (int i = 0; i < 3; ++i)
            render(
                [&](double x, double y) {
                    if (std::abs(x - 320) < 30 && std::abs(y - 100) < 20)
                        return i == 0 ? lamp.dark : i == 1 ? lamp.middle : Rgb{1, 1, 1};
                    const bool is_white = y < lamp.white_rows;
                    return srgb(is_white ? Rgb{1.1f, 1.1f, 1.1f} : surfaces(x, y) * 0.5f, 2 * (i - 1));
                },
                {}, burst.frames[i]);
        scale_postviews(burst);
        ASSERT_EQ(compose(burst), 0);
        for (int y = 90; y < 110; y += 2)
            for (int x = 300; x < 340; x += 2)
                ASSERT_LT(luma_at(*burst.out, x + lamp.lacks, height + y / 2), 80)
                    << x << ", " << y << ", red " << lamp.dark.r << ", " << lamp.white_rows << " white rows";
    }
}

// Phones light up what is near white, here more so towards the right: the dark exposure is brighter there
// than the middle one tells. A board comes from the middle exposure, a lamp from the dark one, and a sign
// from the dark one at its left end alone. None has a seam.
TEST_P(EveryHdr, WhatPhonesLightUpHasNoSeam) {
    const struct {
        const char* name;
        Rgb left, right, middle;   // codes: the dark exposure's at both ends, and the middle one's
        bool is_even = true;       // as composed
    } cases[] = {{"board", {0.87f, 0.48f, 0.48f}, {0.87f, 0.6f, 0.6f}, {0.98f, 0.64f, 0.6f}},
                 {"lamp", {1, 1, 0.55f}, {1, 1, 0.8f}, {1, 1, 0.7f}},
                 {"sign", {0.4f, 0.65f, 0.45f}, {0.6f, 0.85f, 0.65f}, {0.55f, 1, 0.7f}, false}};
    const Surfaces surfaces(5);
    for (const auto& c : cases) {
        Burst burst(width, height, 3);
        for (int i = 0; i < 3; ++i)
            render(
                [&](double x, double y) {
                    if (std::abs(x - 320) >= 60 || std::abs(y - 100) >= 12)
                        return srgb(surfaces(x, y) * 0.5f, 2 * (i - 1));
                    const auto from_left = static_cast<float>((x - 260) / 120);
                    return i == 0 ? mix(c.left, c.right, from_left) : i == 1 ? c.middle : Rgb{1, 1, 1};
                },
                {}, burst.frames[i]);
        scale_postviews(burst);
        ASSERT_EQ(compose(burst), 0);
        for (int x = 280; x < 360; x += 2)
            EXPECT_NEAR(luma_at(*burst.out, x, 100), luma_at(*burst.out, c.is_even ? 320 : x + 2, 100), 4)
                << c.name << ", " << x;
    }
}

// Some cameras' white is darker than 255. Where the dark exposure shows nothing, a white sky is as dark as
// beside it.
TEST_P(EveryHdr, ACamerasOwnWhiteIsMatched) {
    const Surfaces surfaces(5);
    Burst burst(width, height, 3);
    for (int i = 0; i < 3; ++i) {
        const auto light = [&](double x, double y) -> Rgb {
            if (y > height / 2) return surfaces(x, y) * 0.5f;
            const auto sun = static_cast<float>(std::max(1 - std::hypot(x - 480, y - 120) / 60, 0.0));
            return mix({1.5f, 1.5f, 1.5f}, {5, 5, 5}, sun);
        };
        render(
            [&](double x, double y) {
                const Rgb code = srgb(light(x, y), 2 * (i - 1));
                constexpr float white = 248 / 255.0f;
                return Rgb{std::min(code.r, white), std::min(code.g, white), std::min(code.b, white)};
            },
            {camera_motion(width, height, i == 0 ? 12 : 0, 0)}, burst.frames[i]);
    }
    scale_postviews(burst);
    ASSERT_EQ(compose(burst), 0);
    for (int y = 20; y < height / 2 - 20; ++y)
        for (const int side : {0, width - 8})
            ASSERT_NEAR(luma_at(*burst.out, side + 4, y), luma_at(*burst.out, side ? side - 20 : 28, y), 16)
                << side << ", " << y;
}

// Before a white wall, hardly any levels tell how somebody's match. A badge on the clothes is only a little
// brighter than they are.
TEST_P(EveryHdr, NothingGlowsBeforeAWhiteWall) {
    for (const int radius : {30, 70}) {
        Burst burst(width, height, 3);
        for (int i = 0; i < 3; ++i) {
            const auto light = [&](double x, double y) -> Rgb {
                const double distance = std::hypot(x - 160 * (i + 1), y - 240);
                return Rgb{1, 1, 1} * (distance < 12 ? 0.54f : distance < radius ? 0.45f : 3.4f);
            };
            render([&](double x, double y) { return srgb(light(x, y), 2 * (i - 1)); },
                   {identity, sensor_noise(16), 10u + i}, burst.frames[i]);
        }
        scale_postviews(burst);
        ASSERT_EQ(compose(burst), 0);
        EXPECT_LT(luma_at(*burst.out, 320, 240), luma_at(*burst.out, 340, 240) + 20) << radius;
    }
}

// The wall and somebody's red are equally white in one channel, which hides nobody.
TEST_P(EveryHdr, SomebodyInRedLeavesAWhiteWall) {
    const Surfaces surfaces(5);
    const auto left = [](int frame) { return 120 + 160 * frame; };
    Burst burst(width, height, 3);
    for (int i = 0; i < 3; ++i) {
        const auto light = [&](double x, double y) -> Rgb {
            if (y > height / 2) return surfaces(x, y) * 0.5f;
            const bool is_red = x >= left(i) && x < left(i) + 80 && y > 60;
            return is_red ? Rgb{1.3f, 0.05f, 0.05f} : Rgb{1.3f, 1.3f, 1.3f};
        };
        render([&](double x, double y) { return srgb(light(x, y), 2 * (i - 1)); }, {}, burst.frames[i]);
    }
    scale_postviews(burst);
    ASSERT_EQ(compose(burst), 0);
    const int wall = luma_at(*burst.out, 40, 150);
    for (const int frame : {0, 2})
        for (int y = 80; y < height / 2 - 20; ++y)
            for (int x = left(frame); x < left(frame) + 80; ++x) {
                ASSERT_NEAR(luma_at(*burst.out, x, y), wall, 30) << x << ", " << y;
                ASSERT_NEAR(luma_at(*burst.out, x, height + y / 2), 128, 6) << x << ", " << y;
            }
}

// Somebody dark leaves an evening sky, of which the bright exposure shows more than the reference. The ground
// is the same.
TEST_P(EveryHdr, TheGroundStaysDarkWhenSomebodyLeavesTheSky) {
    const Surfaces surfaces(5);
    Burst burst(width, height, 3);
    for (int i = 0; i < 3; ++i) {
        const auto light = [&](double x, double y) -> Rgb {
            if (y > height / 2) return surfaces(x, y) * 0.02f;
            return x > 480 + 40 * i ? Rgb{0.002f, 0.002f, 0.002f} : Rgb{0.45f, 0.5f, 0.6f};
        };
        render([&](double x, double y) { return srgb(light(x, y), 2 * (i - 1)); }, {}, burst.frames[i]);
    }
    scale_postviews(burst);
    ASSERT_EQ(compose(burst), 0);
    for (int y = height / 2 + 20; y < height; ++y)
        for (int x = 0; x < width; ++x)
            ASSERT_LE(luma_at(*burst.out, x, y), luma_at(burst.frames[2], x, y) + 8) << x << ", " << y;
}

// Even a small window tells how white looks in the dark exposure, and so what is behind somebody who passes
// it there.
TEST_P(EveryHdr, SomebodyLeavesASmallWindow) {
    const Surfaces surfaces(5);
    Burst burst(width, height, 3);
    for (int i = 0; i < 3; ++i) {
        const auto light = [&](double x, double y) -> Rgb {
            if (std::abs(x - 320) > 80 || std::abs(y - 120) > 20) return surfaces(x, y) * 0.5f;
            return std::abs(x - 280 - 40 * i) < 12 ? Rgb{0.2f, 0.2f, 0.2f} : Rgb{3, 3, 3};
        };
        render([&](double x, double y) { return srgb(light(x, y), 2 * (i - 1)); }, {}, burst.frames[i]);
    }
    scale_postviews(burst);
    ASSERT_EQ(compose(burst), 0);
    for (int x = 250; x < 300; ++x)
        EXPECT_NEAR(luma_at(*burst.out, x, 120), luma_at(*burst.out, 250, 120), 20) << x;
}

// What is behind somebody in the dark exposure is white in the reference: nobody knows its colour. It must
// not be theirs.
TEST_P(EveryHdr, SomebodyGreyLeavesNoColourInACloud) {
    const Surfaces surfaces(5);
    const auto taken = [&](bool moving) {
        Burst burst(width, height, 3);
        for (int i = 0; i < 3; ++i) {
            const double middle = moving ? 120 + 200 * i : 320;
            const auto light = [&](double x, double y) -> Rgb {
                if (y > height / 2) return surfaces(x, y) * 0.5f;
                if (std::hypot(x - middle, y - 120) < 90) return {0.4f, 0.36f, 0.28f};
                return Rgb{0.96f, 0.98f, 1} * static_cast<float>(0.9 + y / height);
            };
            render([&](double x, double y) { return srgb(light(x, y), 2 * (i - 1)); }, {}, burst.frames[i]);
        }
        scale_postviews(burst);
        return burst;
    };
    const Burst burst = taken(true), still = taken(false);
    ASSERT_EQ(compose(burst), 0);
    ASSERT_EQ(compose(still), 0);
    double difference = 0;
    for (int y = height + 20; y < height + 100; ++y)
        for (int x = 40; x < 200; ++x)
            difference += std::abs(luma_at(*burst.out, x, y) - luma_at(*still.out, x, y));
    EXPECT_LT(difference / 80 / 160, 2.3);
}

// A balloon passes before an even sky, above a ground with surfaces.
Burst passing(Rgb balloon, double radius, Rgb sky, double horizon = 0.6 * height) {
    const Surfaces surfaces(5);
    Burst burst(width, height, 3);
    for (int i = 0; i < 3; ++i) {
        const auto light = [&](double x, double y) -> Rgb {
            if (y > horizon) return surfaces(x, y) * 0.5f;
            return std::hypot(x - 160 * (i + 1), y - 140) < radius ? balloon : sky;
        };
        render([&](double x, double y) { return srgb(light(x, y), 2 * (i - 1)); },
               {identity, sensor_noise(4), 10u + i}, burst.frames[i]);
    }
    scale_postviews(burst);
    return burst;
}

// An even sky doesn't tell how the camera moved, and a balloon before it misleads. The sky must not be left
// as white as the middle exposure has it.
TEST_P(EveryHdr, ABalloonBeforeAnEvenSkyLosesNoExposure) {
    for (const double horizon : {0.6 * height, 1.0 * height}) {
        const Burst burst = passing({0.1f, 0.1f, 0.1f}, 90, {1.4f, 1.5f, 1.6f}, horizon);
        ASSERT_EQ(compose(burst), 0);
        for (const int x : {30, 160, 480, 610})
            EXPECT_LT(luma_at(*burst.out, x, 140), 220) << x << ", horizon " << horizon;
    }
}

TEST_P(EveryHdr, ABalloonBeforeTheSkyIsShownOnce) {
    const Rgb white{2, 2, 2}, grey{0.6f, 0.5f, 0.54f}, yellow{3, 2.6f, 0.2f}, red{1.3f, 0.05f, 0.05f};
    const struct {
        Rgb balloon, sky;
        double horizon = 0.6 * height;   // From `height` on, there is nothing but sky.
    } cases[] = {{white, {0.6f, 0.6f, 0.6f}},
                 {white, {0.56f, 0.7f, 1}},
                 {yellow, {1.05f, 1.05f, 1.05f}},
                 {grey, {1.1f, 1.45f, 1.47f}},
                 {yellow, {0.56f, 0.7f, 1}, height},
                 {red, {3.4f, 3.5f, 3.6f}, height},
                 {{0.05f, 0.05f, 0.05f}, {3.4f, 3.5f, 3.6f}, height}};
    for (const auto& [balloon, sky, horizon] : cases) {
        const Burst burst = passing(balloon, 40, sky, horizon);
        ASSERT_EQ(compose(burst), 0);
        for (const int x : {160, 480})
            EXPECT_NEAR(luma_at(*burst.out, x, 140), luma_at(*burst.out, x + 70, 140), 12)
                << x << ", red " << balloon.r << " before " << sky.r;
    }
}

// Nearly all of a night is black, and only its stars tell how the camera moved.
TEST_P(EveryHdr, StarsAreShownOnce) {
    constexpr int cell = 32;   // with one star each
    std::mt19937 bits(1);
    std::vector<zel::Point> stars;
    for (int y = 0; y < height; y += cell)
        for (int x = 0; x < width; x += cell)
            stars.push_back({x + 10.0 + bits() % 12, y + 10.0 + bits() % 12});
    const auto light = [&](double x, double y) -> Rgb {
        if (x < 0 || x >= width || y < 0 || y >= height) return {0, 0, 0};
        const zel::Point star = stars[int(y) / cell * (width / cell) + int(x) / cell];
        const double distance = std::hypot(x - star.x, y - star.y);
        return Rgb{1, 0.9f, 0.8f} * static_cast<float>(std::exp(-1.5 * distance * distance));
    };
    Burst burst(width, height, 3);
    for (int i = 0; i < 3; ++i)
        render([&](double x, double y) { return srgb(light(x, y), 2 * (i - 1)); },
               {camera_motion(width, height, 10 * (i - 1), 3 * (i - 1))}, burst.frames[i]);
    scale_postviews(burst);
    ASSERT_EQ(compose(burst), 0);
    for (const auto [x, y] : stars)
        for (const int i : {-1, 1})
            EXPECT_LT(luma_at(*burst.out, int(x) + 10 * i, int(y) + 3 * i), 30) << x << ", " << y;
}

// A flash that isn't the camera's own leaves the bright exposure white all over.
TEST_P(EveryHdr, ADarkWallStaysDarkWhenSomethingFlashes) {
    Burst burst(width, height, 3);
    for (int i = 0; i < 3; ++i) {
        const float light = i == 2 ? 1 : 0.005f;
        render([&](double, double) { return srgb(Rgb{1, 1, 1} * light, 2 * (i - 1)); }, {}, burst.frames[i]);
    }
    scale_postviews(burst);
    ASSERT_EQ(compose(burst), 0);
    EXPECT_NEAR(luma_at(*burst.out, width / 2, height / 2), luma_at(burst.frames[1], width / 2, height / 2),
                8);
}

TEST_P(EveryHdr, TheReferenceStandsInForAFrameThatMovedTooFar) {
    for (const double dark : {28, 120}) {   // found, but beyond what is warped; and not found
        const Burst far = shifted_bracket(dark, 3);
        Burst replaced = shifted_bracket(dark, 3);
        replaced.frames[0] = replaced.frames[1];
        replaced.postviews[0] = replaced.postviews[1];
        ASSERT_EQ(compose(far), 0);
        ASSERT_EQ(compose(replaced), 0);
        EXPECT_TRUE(same_samples(*far.out, *replaced.out)) << dark;
        EXPECT_TRUE(same_samples(*far.out_postview, *replaced.out_postview)) << dark;
    }

    const Burst both = shifted_bracket(120, -120);
    ASSERT_EQ(compose(both), KO_QV_ERR_GENERAL);
    EXPECT_TRUE(same_samples(*both.out, both.frames[1]));
}

// White all over, an exposure doesn't pass for a plain wall where the reference shows a room.
TEST_P(EveryHdr, TheReferenceStandsInForAFrameThatIsWhite) {
    for (const int exposure : {0, 2}) {
        const Burst white = shifted_bracket(4, 3);
        Burst replaced = shifted_bracket(4, 3);
        for (const ko_frame& frame : {white.frames[exposure], white.postviews[exposure]}) {
            const int luma = frame.stride * frame.height;
            std::memset(frame.data, 255, luma);
            std::memset(static_cast<uint8_t*>(frame.data) + luma, 128, luma / 2);
        }
        replaced.frames[exposure] = replaced.frames[1];
        replaced.postviews[exposure] = replaced.postviews[1];
        ASSERT_EQ(compose(white), 0);
        ASSERT_EQ(compose(replaced), 0);
        EXPECT_TRUE(same_samples(*white.out, *replaced.out)) << exposure;
    }
}

TEST_P(EveryHdr, APlainWallIsNotLost) {
    Burst burst(width, height, 3);
    for (int i = 0; i < 3; ++i)
        render(
            [&](double, double) {
                return srgb({0.2f, 0.2f, 0.2f}, 2 * (i - 1));
            },
            {identity, sensor_noise(32), 10u + i}, burst.frames[i]);
    scale_postviews(burst);
    EXPECT_EQ(compose(burst), 0);
}

TEST_P(EveryHdr, EqualFramesKeepTheirBrightness) {
    Burst burst = shifted_bracket(0, 0);
    for (int i : {0, 2}) burst.frames[i] = burst.frames[1], burst.postviews[i] = burst.postviews[1];
    ASSERT_EQ(compose(burst), 0);
    double difference = 0;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            difference += luma_at(*burst.out, x, y) - luma_at(burst.frames[1], x, y);
    EXPECT_LT(std::abs(difference / (width * height)), 0.5);
}

// Where the camera stood still, numbers are divided by 0.
TEST_P(EveryHdr, AHostsRoundingAndSignalsStayItsOwn) {
    const Burst burst = shifted_bracket(0, 0);
    ko_qv_hdr hdr(target, {});
    ASSERT_EQ(compose(burst, &hdr), 0);
    const std::vector<uint8_t> usual = pixels(*burst.out);
    std::thread([&] {
        feclearexcept(FE_ALL_EXCEPT);   // The thread begins with what others have raised.
        fesetround(FE_UPWARD), feenableexcept(FE_DIVBYZERO);
        parallel_for(2, [](int) {});   // as a host does that runs on oneTBB, too
        EXPECT_EQ(compose(burst, &hdr), 0);
        EXPECT_TRUE(fegetround() == FE_UPWARD && fegetexcept() == FE_DIVBYZERO);
    }).join();
    EXPECT_TRUE(same_samples(*burst.out, usual));
}

// Any target, one step of which fails by an error of the library's or of the system's.
struct Broken : HdrComposition {
    Broken(std::unique_ptr<HdrComposition> whole, int step) : whole_(std::move(whole)), broken_step_(step) {}
    void pass(int step) const {
        if (step != broken_step_) return;
        if (step % 2) throw std::bad_alloc();
        throw Error(KO_QV_ERR_INTERNAL, "The step is broken.");
    }
    std::array<Histogram, 3> statistics(const Bracket& postviews) override {
        return pass(0), whole_->statistics(postviews);
    }
    std::array<GlobalMotion, 2> align(const std::array<Histogram, 3>& histograms) override {
        return pass(1), whole_->align(histograms);
    }
    void deghost(const std::array<DeghostParams, 2>& params) override { pass(2), whole_->deghost(params); }
    void fuse_luma(const LumaBlendSettings& s) override { whole_->fuse_luma(s), pass(3); }
    void blend_chroma(const ChromaBlendSettings& s, const GammaCurves& gamma) override {
        whole_->blend_chroma(s, gamma), pass(4);
    }
    void finish() override { whole_->finish(), pass(5); }
    Bracket exposures() override { return whole_->exposures(); }
    Frame picture() override { return whole_->picture(); }

  private:
    const std::unique_ptr<HdrComposition> whole_;
    const int broken_step_;
};

TEST_P(EveryHdr, AFailedStepLeavesTheReference) {
    const Burst burst = shifted_bracket(4, -5);
    for (int step = 0; step < 6; ++step) {
        int broken_step = step;
        const HdrTarget broken = [&, whole = target](const Bracket& frames, Nv12<uint8_t> picture) {
            return std::make_unique<Broken>(whole(frames, picture), broken_step);
        };
        ko_qv_hdr hdr(broken, {});
        std::memset(burst.out_postview->data, 0, burst.out_postview->size);
        EXPECT_EQ(compose(burst, &hdr), KO_QV_ERR_GENERAL) << step;
        EXPECT_TRUE(same_samples(*burst.out, burst.frames[1])) << step;
        EXPECT_NEAR(luma_at(*burst.out_postview, 80, 60), luma_at(burst.postviews[1], 80, 60), 40) << step;
        broken_step = -1;
        EXPECT_EQ(compose(burst, &hdr), 0) << step;
    }
}

// In a heap block that ends with the last sample, so that the sanitizer sees what lies beyond.
struct TightFrame {
    TightFrame(const ko_frame& from, int x0, int y0, int w, int h, int stride)
        : bytes(size_t(stride) * (h + h / 2 - 1) + w, 0xAA), frame{bytes.data(),         0,      w, h,
                                                                   ko_frame_format_nv12, stride, 0} {
        for (int y = 0; y < h; ++y)
            for (int x = 0; x < w; ++x) bytes[size_t(y) * stride + x] = luma_at(from, x0 + x, y0 + y);
        for (int y = 0; y < h / 2; ++y)
            for (int x = 0; x < w / 2 * 2; ++x)
                bytes[size_t(h + y) * stride + x] = luma_at(from, x0 + x, from.height + y0 / 2 + y);
    }
    std::vector<uint8_t> bytes;
    ko_frame frame;
};

TEST_P(EveryHdr, AllSizesAreComposedToTheEdge) {
    const Burst large = bracket(Room(1060, height, 3), identity, identity, 0, 1);
    const struct {
        int width, height, padding, margin;   // the inputs are larger by `margin`
    } cases[] = {{1000, 400, 0, 0}, {1001, 401, 3, 0},  {600, 400, 0, 0}, {601, 401, 0, 0},
                 {600, 401, 7, 0},  {599, 400, 13, 20}, {600, 400, 0, 30}};
    for (const auto& [w, h, padding, margin] : cases) {
        SCOPED_TRACE(testing::Message() << w << " x " << h << " + " << padding << ", " << margin);
        const int input_stride = w + margin + padding, stride = input_stride + 9;
        std::vector<TightFrame> inputs;
        for (const ko_frame& frame : large.frames)
            inputs.emplace_back(frame, 20 - margin / 4 * 2, 20 - margin / 4 * 2, w + margin, h + margin,
                                input_stride);
        TightFrame out(large.frames[1], 20, 20, w, h, stride), before = out;
        std::fill(out.bytes.begin(), out.bytes.end(), 0xAA);
        const ko_frame frames[] = {inputs[0].frame, inputs[1].frame, inputs[2].frame};
        out.frame.data = out.bytes.data();
        ASSERT_EQ(ko_qv_hdr_compose(std::make_unique<ko_qv_hdr>(target, HdrTuning{}).get(), &out.frame,
                                    large.out_postview, frames, large.postviews.data(), 3, &config),
                  0);
        double error[2]{};   // of colour, in the next 16 columns and in the outermost ones
        int count[2]{};
        for (int y = 0; y < h + h / 2; ++y)
            for (int x = y < h ? w : w / 2 * 2; x < stride && size_t(y) * stride + x < out.bytes.size(); ++x)
                ASSERT_EQ(out.bytes[size_t(y) * stride + x], 0xAA) << x << ", " << y;
        for (int y = 0; y < h / 2; ++y)
            for (int x = 0; x < w / 2 * 2; ++x) {
                const int luma = before.bytes[size_t(2 * y) * stride + x / 2 * 2];
                if (luma < 40 || luma > 220) continue;
                const size_t at = size_t(h + y) * stride + x;
                const int from_side = std::min(x, w / 2 * 2 - 1 - x);
                if (from_side >= 32) continue;
                const bool side = from_side < 16;
                error[side] += std::abs(out.bytes[at] - before.bytes[at]);
                ++count[side];
            }
        EXPECT_LE(error[1] / count[1], 2 * error[0] / count[0]);
    }
}

// The centre of larger inputs is composed as if there were nothing around it: their postviews also show
// somebody who walks by there.
TEST_P(EveryHdr, WhatLiesAroundThePictureDoesNotCount) {
    const Surfaces surfaces(5);
    const auto taken = [&](ZelSize size) {
        Burst burst(size.width, size.height, 3);
        const int left = (width - size.width) / 2, top = (height - size.height) / 2;
        for (int i = 0; i < 3; ++i) {
            const auto light = [&](double x, double y) -> Rgb {
                x += left, y += top;
                const bool is_around = std::abs(x - 320) > 170 || std::abs(y - 240) > 130;
                if (is_around && std::abs(x - 320 * i) < 200) return {0.02f, 0.02f, 0.02f};
                if (std::hypot(x - 240 - 80 * i, y - 200) < 20) return {0.1f, 0.3f, 0.1f};
                return surfaces(x, y) * 0.5f;
            };
            render([&](double x, double y) { return srgb(light(x, y), 2 * (i - 1)); },
                   {camera_motion(size.width, size.height, 8 * (i - 1), 0)}, burst.frames[i]);
        }
        scale_postviews(burst);
        return burst;
    };
    const Burst small = taken({width / 2, height / 2}), large = taken({width, height});
    large.out->width /= 2, large.out->height /= 2;
    ASSERT_EQ(compose(small), 0);
    ASSERT_EQ(compose(large), 0);
    double difference = 0;
    for (int y = 0; y < height / 2; ++y)
        for (int x = 0; x < width / 2; ++x)
            difference += std::abs(luma_at(*large.out, x, y) - luma_at(*small.out, x, y));
    EXPECT_LT(difference / (width * height / 4), 0.1);
}

TEST_F(Hdr, Level0ReturnsTheReference) {
    HdrTuning off;
    off.hdr_level = 0;
    const Burst burst = shifted_bracket(4, -5);
    ASSERT_EQ(compose(burst, off), 0);
    EXPECT_TRUE(same_samples(*burst.out, burst.frames[1]));
    EXPECT_TRUE(same_samples(*burst.out_postview, burst.postviews[1]));
    Burst unequal = shifted_bracket(0, 0);
    unequal.frames[1].size += 64;
    EXPECT_EQ(compose(unequal, off), KO_QV_ERR_DATA);
    unequal.frames[1].size = 0;   // not stated
    EXPECT_EQ(compose(unequal, off), 0);

    // Of a larger one, the centre and its postview
    Burst large = shifted_bracket(0, 0);
    large.out->width /= 2, large.out->height /= 2, large.frames[1].size = 0;
    ASSERT_EQ(compose(large, off), 0);
    const Burst expected = shifted_bracket(0, 0);
    scale(nv12_view(*large.out), nv12_view(*expected.out_postview), zelInterLinear);
    EXPECT_TRUE(same_samples(*large.out_postview, *expected.out_postview));
}

TEST_F(Hdr, BadFramesAreRefusedAndNothingIsWritten) {
    const std::pair<const char*, void (*)(Burst&)> cases[] = {
        {"two frames", [](Burst& b) { b.frames.pop_back(); }},
        {"null data", [](Burst& b) { b.frames[2].data = nullptr; }},
        {"a postview without data", [](Burst& b) { b.postviews[0].data = nullptr; }},
        {"a smaller input", [](Burst& b) { b.frames[0].width -= 2; }},
        {"a lower input", [](Burst& b) { b.frames[0].height -= 2; }},
        {"a block that is too short", [](Burst& b) { b.frames[1].size = width * height; }},
        {"another format", [](Burst& b) { b.frames[1].format = ko_frame_format_yuv420; }},
        {"another format of the output", [](Burst& b) { b.out->format = ko_frame_format_yuv420; }},
        {"a postview of another size", [](Burst& b) { b.postviews[1].width -= 2; }},
        {"a postview of another format", [](Burst& b) { b.postviews[1].format = ko_frame_format_y8; }},
        {"a packed postview whose rows overlap",
         [](Burst& b) { b.postviews[1].format = ko_frame_format_yuv422_packed; }},
    };
    Burst burst = shifted_bracket(0, 0);
    const std::vector<uint8_t> before = pixels(*burst.out);
    const std::vector<ko_frame> frames = burst.frames, postviews = burst.postviews;
    const ko_frame out = *burst.out;
    for (const auto& [name, spoil] : cases) {
        spoil(burst);
        EXPECT_EQ(compose(burst), KO_QV_ERR_ARGUMENT) << name;
        burst.frames = frames, burst.postviews = postviews, *burst.out = out;
        EXPECT_TRUE(same_samples(out, before)) << name;
    }
    EXPECT_EQ(compose(burst, nullptr), KO_QV_ERR_ARGUMENT);
    EXPECT_EQ(ko_qv_hdr_uninit(nullptr), KO_QV_ERR_ARGUMENT);
    EXPECT_EQ(ko_qv_hdr_init(nullptr, context, width, height, nullptr, 0), KO_QV_ERR_ARGUMENT);
    for (const int target : {3, 5, 6, 7, -1}) {
        ko_qv_hdr* hdr = reinterpret_cast<ko_qv_hdr*>(1);
        EXPECT_EQ(ko_qv_hdr_init(&hdr, context, width, height, nullptr, target), KO_QV_ERR_ARGUMENT);
        EXPECT_EQ(hdr, nullptr);
    }
}

TEST_F(Hdr, PicturesTooWideForTheTargetAreRefused) {
    const Burst burst(8066, 96, 3);
    const std::vector<uint8_t> before = pixels(*burst.out);
    ko_qv_hdr* hdr;
    ASSERT_EQ(ko_qv_hdr_init(&hdr, context, 8066, 96, nullptr, KO_QV_TARGET_REFERENCE), 0);
    EXPECT_EQ(compose(burst, hdr), KO_QV_ERR_ARGUMENT);
    EXPECT_TRUE(same_samples(*burst.out, before));
    ko_qv_hdr_uninit(hdr);
}

TEST_F(Hdr, PackedPostviewsAreConverted) {
    Burst burst = shifted_bracket(4, -5);
    ASSERT_EQ(compose(burst), 0);
    const std::vector<uint8_t> expected = pixels(*burst.out);
    std::vector<std::vector<uint8_t>> packed;
    for (ko_frame& p : burst.postviews) {
        std::vector<uint8_t>& bytes = packed.emplace_back(size_t(2) * p.width * p.height);
        for (int y = 0; y < p.height; ++y)
            for (int x = 0; x < p.width; ++x) {
                uint8_t* const at = &bytes[size_t(2) * (size_t(y) * p.width + x)];
                at[0] = luma_at(p, x, y);
                at[1] = luma_at(p, x, p.height + y / 2);
            }
        p = {bytes.data(),
             int(bytes.size()),
             p.width,
             p.height,
             ko_frame_format_yuv422_packed,
             2 * p.width,
             0};
    }
    ASSERT_EQ(compose(burst), 0);
    EXPECT_TRUE(same_samples(*burst.out, expected));
}

TEST_F(Hdr, ShortGammaTablesAreNotRead) {
    const Burst burst = shifted_bracket(4, -5);
    config = {};
    ASSERT_EQ(compose(burst), 0);
    const std::vector<uint8_t> expected = pixels(*burst.out);
    const std::vector<uint16_t> black(1023);
    config = {black.data(), {}, 1023};
    ASSERT_EQ(compose(burst), 0);
    EXPECT_TRUE(same_samples(*burst.out, expected));
}

TEST_F(Hdr, TuningIsReadFromItsRecord) {
    const auto tuned = [](const std::vector<uint8_t>& record) {
        const auto bytes = qvf({{708, record}});
        const ko_qv_binary_data container{bytes.data(), uint32_t(bytes.size())};
        return hdr_tuning_from(&container);
    };
    const HdrTuning t = tuned({1, 2, 3, 4, 5, 6, 7, 8, 9, 10});
    EXPECT_EQ(t.hdr_level, 0x201);
    EXPECT_EQ(t.dg_luma_thr, 3);
    EXPECT_EQ(t.luma_highlights, 5);
    EXPECT_EQ(t.chroma_transient_width, 10);
    EXPECT_EQ(tuned({0, 0, 3, 4, 5, 6, 7, 8, 9}).hdr_level, 1);   // cut off
}
}
