#include "engines/registration/motion.h"

#include <gtest/gtest.h>

#include <cmath>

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

TEST(Envelope, DevicesGetWholeBlocks) {
    const struct {
        ZelSize frame, padded;
        ZelPoint margin;
    } cases[] = {{{1920, 1080}, {2176, 1216}, {128, 64}},
                 {{4208, 3120}, {4608, 3392}, {192, 128}},
                 {{640, 480}, {768, 576}, {64, 32}}};
    for (const auto& c : cases) {
        const PaddedFrame padded = ko_qv_warp_envelope_size(c.frame);
        EXPECT_EQ(padded.size.width, c.padded.width);
        EXPECT_EQ(padded.size.height, c.padded.height);
        EXPECT_EQ(padded.margin.x, c.margin.x);
        EXPECT_EQ(padded.margin.y, c.margin.y);
    }
}
