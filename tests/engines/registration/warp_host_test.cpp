#include "engines/registration/warp_host.h"

#include <gtest/gtest.h>

#include "bench/support/threads.h"
#include "core/error.h"
#include "tests/engines/registration/moved.h"
#include "tests/support/noise.h"
#include "tests/support/same_samples.h"
#include "zel/warp/operations.h"

namespace {
constexpr ZelSize size{401, 303};

TEST(Warp, PlanesFollowAnInterpolationInDouble) {
    const Nv12Image picture = moved_scene(size, identity, 0.02f);
    const Plane<const uint8_t> src = picture.luma;
    const struct {
        Homography motion;
        ZelPoint origin{0, 0};   // with one, the picture is the middle of the plane
    } cases[] = {{camera_motion(401, 303, 0, 0, 1)},
                 {camera_motion(401, 303, 3, -2, 0.5, 1, 15)},
                 {camera_motion(371, 283, 3, -2, 0.5, 1, 15), {15, 10}}};
    for (const auto& [homography, origin] : cases) {
        const Motion motion = motion_of(homography);
        Image<uint8_t> dst({size.width - 2 * origin.x, size.height - 2 * origin.y});
        for (int y = 0; y < dst->height; ++y) std::fill_n(dst->row(y), dst->width, 77);
        ko_qv_warp_plane_parallel(src, motion, dst, origin);
        int inside = 0;
        for (int y = 0; y < dst->height; ++y)
            for (int x = 0; x < dst->width; ++x) {
                const zel::Point p = motion(x, y);
                const double px = p.x + origin.x, py = p.y + origin.y;
                const int column = int(std::floor(px)), row = int(std::floor(py));
                if (column < 0 || row < 0 || column > src.width - 2 || row > src.height - 2) {
                    if (px < -0.01 || py < -0.01 || px > src.width - 0.99 || py > src.height - 0.99)
                        ASSERT_EQ(dst->row(y)[x], 77) << "written beside the source";
                    continue;
                }
                const double fx = px - column, fy = py - row;
                const uint8_t *const top = src.row(row) + column, *const bottom = src.row(row + 1) + column;
                const double exact = (top[0] * (1 - fx) + top[1] * fx) * (1 - fy) +
                                     (bottom[0] * (1 - fx) + bottom[1] * fx) * fy;
                ASSERT_NEAR(dst->row(y)[x], exact, 1.1) << x << ", " << y;
                ++inside;
            }
        EXPECT_GT(inside, size.width * size.height / 2);
    }
}

TEST(Warp, TilesAndThreadsChangeNothing) {
    const Nv12Image picture = moved_scene(size, identity, 0.02f);
    const Plane<const uint8_t> src = picture.luma;
    for (double tilt : {0.0, 15.0}) {
        const Motion motion = motion_of(camera_motion(401, 303, 3, -2, 1, 1, tilt));
        const Image<uint8_t> parallel = std::move(flat(size, 0).luma), alone = std::move(flat(size, 0).luma),
                             whole = std::move(flat(size, 0).luma);
        ko_qv_warp_plane_parallel(src, motion, parallel);
        {
            const ThreadLimit one_thread(1);
            ko_qv_warp_plane_parallel(src, motion, alone);
        }
        double rows[3][3];
        std::copy_n(motion.c, 9, &rows[0][0]);
        const auto warp = tilt ? zelImgWarpPerspective_8u_c1 : zelImgWarpAffine_8u_c1;
        const ZelRect all{0, 0, size.width, size.height};
        EXPECT_EQ(
            warp(src.data, size, src.stride, all, whole->data, whole->stride, all, rows, zelInterLinear),
            zelStsNoErr);
        EXPECT_TRUE(same_samples(parallel, alone));
        EXPECT_TRUE(same_samples(parallel, whole));
    }
}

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
         {camera_motion(400, 300, 3, -2, 1), camera_motion(400, 300, 3, -2, 1, 1, 15)}) {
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
