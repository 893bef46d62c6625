#include "engines/registration/register.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engines/registration/fit.h"
#include "tests/support/picture.h"

namespace {
Nv12Image shot(ZelSize size, const Homography& motion, float noise, uint32_t seed, double exposure = 1,
               double disc_x = -1e4) {
    const Surfaces scene(3);
    return rendered(size, {motion, noise, seed}, [&](double x, double y) {
        const Rgb colour = std::hypot(x - disc_x, y - size.height / 2.0) < size.height * 0.14
                               ? Rgb{0.8f, 0.3f, 0.2f}
                               : scene(x, y);
        const float e = static_cast<float>(std::pow(exposure, 1 / 2.2));
        return Rgb{std::min(colour.r * e, 1.0f), std::min(colour.g * e, 1.0f), std::min(colour.b * e, 1.0f)};
    });
}
Motion motion_of(const Homography& h) {
    Motion motion;
    std::copy(h.begin(), h.end(), motion.c);
    return motion;
}
double corner_error(ZelSize size, const Motion& a, const Motion& b) {
    double worst = 0;
    const zel::Quad here = zel::mapped(a, {0, 0, size.width, size.height}),
                    there = zel::mapped(b, {0, 0, size.width, size.height});
    for (int i = 0; i < 4; ++i)
        worst = std::max(
            worst, std::hypot(here.vertex[i].x - there.vertex[i].x, here.vertex[i].y - there.vertex[i].y));
    return worst;
}

TEST(GlobalMotion, IsFoundWithinAFractionOfAPixel) {
    constexpr ZelSize size{1920, 1080};
    const auto moved = [&](double dx, double dy, double degrees = 0, double scale = 1, double tilt = 0) {
        return camera_motion(size.width, size.height, dx, dy, degrees, scale, tilt);
    };
    const Homography motions[] = {identity,       moved(0.4, 0.6),      moved(11, -11),
                                  moved(0, 0, 2), moved(0, 0, 0, 1.01), moved(0, 0, 0, 1, 40),
                                  moved(28, 28)};
    const Nv12Image reference = shot(size, identity, 0.01f, 1, 1, 700);
    for (const Homography& motion : motions) {
        const Nv12Image frame = shot(size, motion, 0.01f, 2, 1, 1000);
        const GlobalMotion found = ko_qv_global_me(reference_pyramid(reference.luma), frame.luma);
        EXPECT_FALSE(found.exceeds_envelope);
        EXPECT_LT(corner_error(size, found.motion, motion_of(motion)), 0.4) << motion[2] << ", " << motion[5];
    }
    EXPECT_TRUE(ko_qv_global_me(reference_pyramid(reference.luma), shot(size, moved(120, 0), 0.01f, 3).luma)
                    .exceeds_envelope);
}

TEST(GlobalMotion, EqualPicturesDontMove) {
    for (const Nv12Image& picture : {shot({640, 480}, identity, 0.01f, 1), flat({640, 480}, 90)}) {
        const GlobalMotion found = ko_qv_global_me(reference_pyramid(picture.luma), picture.luma);
        EXPECT_TRUE(std::equal(found.motion.c, found.motion.c + 9, no_motion.c));
        EXPECT_FALSE(found.exceeds_envelope);
    }
}

TEST(Envelope, CornersMayMoveByTheMargin) {
    const auto with = [](int entry, double value) {
        Motion motion = no_motion;
        motion.c[entry] = value;
        return ko_qv_warp_exceeds_envelope({1920, 1080}, motion);
    };
    EXPECT_FALSE(with(2, 74));
    EXPECT_TRUE(with(2, 75));
    EXPECT_FALSE(with(5, -40));
    EXPECT_TRUE(with(5, 40));
    EXPECT_TRUE(with(0, NAN));
    EXPECT_TRUE(ko_qv_warp_exceeds_envelope({640, 76}, no_motion));
}

TEST(Registration, FramesLieOnTheBase) {
    constexpr ZelSize size{640, 480};
    std::vector<Nv12Image> frames;
    for (double dx : {-6.0, 8.0, 0.0, 60.0})
        frames.push_back(shot(size, camera_motion(size.width, size.height, dx, dx / 2, dx / 20), 0, 1));
    const Nv12Image base = shot(size, identity, 0, 1),
                    last = shot(size, camera_motion(size.width, size.height, 60, 30, 3), 0, 1);
    const std::vector<Nv12<uint8_t>> views(frames.begin(), frames.end());
    EXPECT_EQ(ko_qv_image_registration(views, 2), (std::vector<bool>{false, false, false, true}));
    EXPECT_TRUE(frames[2].luma == base.luma && frames[3].luma == last.luma &&
                frames[3].chroma == last.chroma);
    for (int i : {0, 1}) {
        double error = 0, chroma_error = 0;
        for (int y = 24; y < 456; ++y)
            for (int x = 24; x < 616; ++x)
                error += std::abs(frames[i].luma->row(y)[x] - base.luma->row(y)[x]);
        for (int y = 12; y < 228; ++y)
            for (int x = 24; x < 616; ++x)
                chroma_error += std::abs(frames[i].chroma->row(y)[x] - base.chroma->row(y)[x]);
        EXPECT_LT(error / (432 * 592), 2);
        EXPECT_LT(chroma_error / (216 * 592), 1);
    }
    EXPECT_ANY_THROW(ko_qv_image_registration(views, 4));
}

TEST(Pyramid, HalvesDownToOnePixel) {
    for (const ZelSize size : {ZelSize{64, 48}, ZelSize{37, 21}, ZelSize{3, 2}}) {
        const Nv12Image picture = flat(size, 100);
        Image<uint8_t> half({size.width / 2, size.height / 2});
        ko_qv_downscale_2x(picture.luma, half);
        for (int y = 0; y < half->height; ++y)
            for (int x = 0; x < half->width; ++x) ASSERT_EQ(half->row(y)[x], 100);
    }
}
}
