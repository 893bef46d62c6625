#include "engines/registration/warp_host.h"

#include <gtest/gtest.h>

#include "core/error.h"
#include "tests/engines/registration/moved.h"
#include "tests/support/noise.h"
#include "tests/support/same_samples.h"

namespace {
Image<uint8_t> gathered(const Channel<uint8_t>& samples) {
    return picture_of<uint8_t>(samples.size(),
                               [&](int x, int y) { return samples.row(y)[x * samples.step]; });
}

TEST(Warp, FramesOfEveryFormatShowTheSame) {
    const Nv12Image frame = moved_scene({400, 300}, identity, 0.02f);
    const auto channels = channels_of<uint8_t>(Nv12<uint8_t>(frame));
    const Image<uint8_t> u = gathered(channels[1]), v = gathered(channels[2]);
    const View<uint8_t> planar{Layout::yuv420, 1, {400, 300}, {frame.luma, u, v}},
        full{Layout::yuv444, 1, {400, 300}, {frame.luma, frame.luma, frame.luma}};
    for (const Homography& homography :
         {camera_motion(400, 300, 3, -2, 1), camera_motion(400, 300, 3, -2, {1, 1, 15})}) {
        const Motion motion = motion_of(homography);
        Nv12Image warped({400, 300});
        ko_qv_warp_host(frame, motion, warped);
        const auto expected = channels_of<uint8_t>(Nv12<uint8_t>(warped));

        const Image<uint8_t> y2({400, 300}), u2({200, 150}), v2({200, 150});
        ko_qv_warp_host(planar, motion, {Layout::yuv420, 1, {400, 300}, {y2, u2, v2}});
        EXPECT_TRUE(same_samples(y2, warped.luma));
        EXPECT_TRUE(same_samples(u2, gathered(expected[1])));
        EXPECT_TRUE(same_samples(v2, gathered(expected[2])));

        const Image<uint8_t> a({400, 300}), b({400, 300}), c({400, 300});   // planar 4:4:4
        ko_qv_warp_host(full, motion, {Layout::yuv444, 1, {400, 300}, {a, b, c}});
        for (const Image<uint8_t>* plane : {&a, &b, &c}) EXPECT_TRUE(same_samples(*plane, warped.luma));
    }
}

TEST(Warp, FramesWhoseColourIsHalfAsWideAloneAreRefused) {
    const Picture packed(Layout::yuv422, {40, 30});
    EXPECT_THROW(ko_qv_warp_host(packed, no_motion, packed), Error);
}

TEST(Warp, NoMotionCopies) {
    for (const ZelSize frame_size : {ZelSize{400, 300}, {401, 303}, {5, 4}}) {
        const Nv12Image frame = moved_scene(frame_size, identity, 0.02f);
        const Nv12Image same = flat(frame_size, 0);
        ko_qv_warp_host(frame, no_motion, same);
        EXPECT_TRUE(same_samples(same, frame)) << frame_size.width;
    }
}
}
