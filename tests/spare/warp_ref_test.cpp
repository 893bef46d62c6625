#include "spare/warp_ref.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "core/convert.h"
#include "tests/engines/registration/moved.h"
#include "tests/support/noise.h"
#include "tests/support/same_samples.h"

namespace {
struct Grid : testing::Test {
    // What a unit of this platform makes of a frame, or none without a platform
    bool warp(const Frame& frame, const Motion& motion, uint32_t platform, Nv12<uint8_t> dst) {
        unit.isp_platform = platform;
        const ko_qv_acceleration_api* const used = platform ? &unit : nullptr;
        const ZelSize size = frame.luma.size();
        ko_qv_warp_descr grid(&context, size);
        if (!ko_qv_warp_calc_coordinates(grid, size, motion, ko_qv_isp_warp_mode(used))) return false;
        ko_qv_warp_ref(frame, motion, grid, used, dst);
        return true;
    }
    static constexpr uint32_t none = 0, coarse = 1, fine = 47193;
    const ko_qv_context context{};
    ko_qv_acceleration_api unit{};
};

// Of luma, where the motion leads into the picture, and away from the edges, which may be repaired
double psnr(Plane<const uint8_t> src, const Motion& motion, Plane<const uint8_t> warped) {
    double squares = 0;
    int count = 0;
    constexpr int edge = 12;
    for (int y = edge; y < warped.height - edge; ++y)
        for (int x = edge; x < warped.width - edge; ++x) {
            const zel::Point p = motion(x, y);
            const int column = int(std::floor(p.x)), row = int(std::floor(p.y));
            if (std::min({column, row, src.width - 2 - column, src.height - 2 - row}) < edge) continue;
            const double fx = p.x - column, fy = p.y - row;
            const uint8_t *const at = src.row(row) + column, *const next = src.row(row + 1) + column;
            const double exact =
                (at[0] * (1 - fx) + at[1] * fx) * (1 - fy) + (next[0] * (1 - fx) + next[1] * fx) * fy;
            squares += (warped.row(y)[x] - exact) * (warped.row(y)[x] - exact);
            ++count;
        }
    EXPECT_GT(count, warped.width * warped.height / 2);
    return 10 * std::log10(255.0 * 255 * count / squares);
}

TEST_F(Grid, FramesAreWarpedAsByTheirMotion) {
    constexpr ZelSize size{1000, 750};
    const Nv12Image frame = moved_scene(size, identity, 0.01f), warped(size);
    for (const uint32_t platform : {none, coarse, fine}) {
        for (const double tilt : {0.0, 15.0}) {
            const Motion motion = motion_of(camera_motion(1000, 750, 3.3, -2.2, {tilt ? 0.3 : 2, 1, tilt}));
            ASSERT_TRUE(warp(frame, motion, platform, warped));
            EXPECT_GT(psnr(frame.luma, motion, warped.luma), 45) << platform << ", " << tilt;
        }
        ASSERT_TRUE(warp(frame, no_motion, platform, warped));
        EXPECT_TRUE(same_samples(warped, frame));
    }
}

TEST_F(Grid, TheFrameShowsWhereTheMotionLeadsBeyondIt) {
    constexpr ZelSize size{640, 480};
    const Nv12Image frame = moved_scene(size, identity), warped(size);
    const Motion motion = motion_of(camera_motion(640, 480, 20, 10));
    ASSERT_TRUE(warp(frame, motion, none, warped));
    for (int y = 0; y < 470; y += 7)
        for (int x = 622; x < 640; ++x) {
            ASSERT_NEAR(warped.luma->row(y)[x], frame.luma->row(y)[x], 1) << x << ", " << y;
            ASSERT_NEAR(warped.chroma->row(y / 2)[x], frame.chroma->row(y / 2)[x], 1) << x << ", " << y;
        }
}

TEST_F(Grid, MotionsAreRefusedOrFollowedToTheEdge) {
    constexpr ZelSize size{1650, 830};
    const Nv12Image frame = flat(size, 100), warped(size);
    std::mt19937 random(1);
    const auto within = [&](double limit) { return std::uniform_real_distribution(-limit, limit)(random); };
    int followed = 0;
    for (int i = 0; i < 300; ++i) {
        const Motion motion = motion_of(camera_motion(size.width, size.height, within(64), within(32),
                                                      {within(2), 1 + within(0.02), within(20)}));
        followed += warp(frame, motion, i % 2 ? coarse : fine, warped);
    }
    EXPECT_GT(followed, 50);
    EXPECT_LT(followed, 290);
}

TEST(PaddedFrame, RepeatsThePicturesEdges) {
    const Picture src(Layout::yuv420, {1920, 1080});
    for (int i = 0; i < 3; ++i) copy(noise<uint8_t>(src->planes[i].size(), i), src->planes[i]);
    const Picture padded = ko_frame_yuv420_copy_with_border(src),
                  in_zeros = ko_frame_yuv420_copy_with_border(src, {zelBorderConstant});
    EXPECT_EQ(padded->size.width, 2176);
    EXPECT_EQ(padded->size.height, 1216);
    for (int c = 0; c < 3; ++c) {
        const Plane<uint8_t>&from = src->planes[c], &to = padded->planes[c];
        const int left = c ? 64 : 128, top = c ? 32 : 64;
        for (const auto& [x, y] :
             {std::pair{0, 0}, {left, top}, {left + 7, top + 5}, {to.width - 1, to.height - 1}})
            EXPECT_EQ(
                to.row(y)[x],
                from.row(std::clamp(y - top, 0, from.height - 1))[std::clamp(x - left, 0, from.width - 1)]);
        EXPECT_EQ(in_zeros->planes[c].row(top)[left - 1], 0);
        EXPECT_EQ(in_zeros->planes[c].row(top)[left], from.row(0)[0]);
    }
}
}
