#include "spare/warp_plane.h"

#include <gtest/gtest.h>

#include "tests/engines/registration/moved.h"
#include "tests/support/same_samples.h"
#include "tests/support/threads.h"
#include "zel/warp/operations.h"

namespace {
constexpr ZelSize size{401, 303};

TEST(WarpPlane, PlanesFollowAnInterpolationInDouble) {
    const Nv12Image picture = moved_scene(size, identity, 0.02f);
    const Plane<const uint8_t> src = picture.luma;
    const struct {
        Homography motion;
        ZelPoint origin{0, 0};   // with one, the picture is the middle of the plane
    } cases[] = {{camera_motion(401, 303, 0, 0, 1)},
                 {camera_motion(401, 303, 3, -2, {0.5, 1, 15})},
                 {camera_motion(371, 283, 3, -2, {0.5, 1, 15}), {15, 10}}};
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

TEST(WarpPlane, TilesAndThreadsChangeNothing) {
    const Nv12Image picture = moved_scene(size, identity, 0.02f);
    const Plane<const uint8_t> src = picture.luma;
    for (double tilt : {0.0, 15.0}) {
        const Motion motion = motion_of(camera_motion(401, 303, 3, -2, {1, 1, tilt}));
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
}
