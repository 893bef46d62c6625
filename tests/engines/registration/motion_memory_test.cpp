#include "engines/registration/motion_memory.h"

#include <gtest/gtest.h>

#include "scenes/picture.h"

namespace {
TEST(MotionMemory, StepsDependOnMotionToTheRightAndDown) {
    const struct {
        HalfPixels motion;
        float fast_down, fast_up, slow_down, slow_up;
    } cases[] = {{{0, 0}, 0.2f, 0.2f, 0.02f, 0.013f},
                 {{7, 7}, 0.2f, 0.2f, 0.02f, 0.013f},
                 {{8, -20}, 0.02f, 0.2f, 0.02f, 0.2f},
                 {{-60, -60}, 0.2f, 0.2f, 0.02f, 0.013f}};
    for (const auto& c : cases) {
        const auto [fast, slow] = steps_after(c.motion);
        EXPECT_EQ(fast.down, c.fast_down) << c.motion.x;
        EXPECT_EQ(fast.up, c.fast_up) << c.motion.x;
        EXPECT_EQ(slow.down, c.slow_down) << c.motion.x;
        EXPECT_EQ(slow.up, c.slow_up) << c.motion.x;
    }
}

TEST(MotionMemory, ValuesMoveTowardsTheLastPairs) {
    EXPECT_FLOAT_EQ(moved_towards(1, 0.5f, {0.2f, 0.2f}), 0.7f);
    EXPECT_FLOAT_EQ(moved_towards(0, 0.5f, {0.2f, 0.2f}), 0.3f);
    EXPECT_FLOAT_EQ(moved_towards(0.6f, 0.5f, {0.2f, 0.2f}), 0.6f);
}

TEST(MotionMemory, IsReadBetweenBlocksUpToTheEdge) {
    const Image<float> map = picture_of<float>({5, 4}, [](int x, int y) { return x + 10 * y; });
    const struct {
        float x, y, value;
    } cases[] = {{1.5f, 2, 21.5f}, {1, 1.25f, 13.5f}, {4, 3, 34},
                 {4.5f, 1, -1},    {1, 3.5f, -1},     {-0.5f, 1, -1}};
    for (const auto& [x, y, value] : cases)
        EXPECT_FLOAT_EQ(between_blocks(map, x, y, -1), value) << x << ", " << y;
}

TEST(MotionMemory, ForgetsWhereBlocksDisagreedAndWhatCameIntoView) {
    MotionMemory memory({8, 6});
    memory.agreed->row(2)[3] = 0;
    memory.follow({0, 0});
    EXPECT_FLOAT_EQ(memory.trust(3, 2), 0.8f);
    EXPECT_FLOAT_EQ(memory.trust(4, 2), 1);
    memory.agreed->row(2)[3] = 1;
    memory.follow({64, 0});   // 32 pixels, twice
    EXPECT_FLOAT_EQ(memory.trust(1, 2), 1);
    EXPECT_FLOAT_EQ(memory.trust(6, 2), 0.5f);
}

TEST(MotionMemory, DistrustsFaces) {
    MotionMemory memory({8, 6});
    const Face faces[] = {{32, 32, 70, 64},
                          {160, 96, 300, 128}};   // the second one reaches beyond the picture
    memory.follow({0, 0}, faces);
    for (int y = 1; y < 5; ++y)
        for (int x = 1; x < 7; ++x) EXPECT_EQ(memory.trust(x, y), x <= 2 && y <= 2 ? 0 : 1) << x << ", " << y;
}
}
