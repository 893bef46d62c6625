#include "engines/registration/motion_vote.h"

#include <gtest/gtest.h>

#include "scenes/picture.h"

namespace {
constexpr ZelSize blocks{12, 10};
constexpr int inner = 10 * 8;

Votes votes(float share, float undecided) {
    return {picture_of<float>(blocks, [&](int, int) { return share / inner; }), undecided};
}

TEST(MotionVote, ChoosesOneMotionOrNone) {
    const struct {
        const char* name;
        BlockVector most, others;   // three of four blocks, and each fourth one
        float share, undecided;
        bool is_clear;
        HalfPixels motion;
        float range_x;
    } cases[] = {
        {"a still camera", {0, 0}, {0, 0}, 1, 0, true, {0, 0}, 6},
        {"2 pixels", {4, 0}, {4, 0}, 1, 0, true, {4, 0}, 7.2f},
        {"6 pixels are no rest", {12, 0}, {12, 0}, 1, 0, true, {12, 0}, 9.6f},
        {"4 pixels are none either", {8, -2}, {8, -2}, 1, 0, true, {8, -2}, 8.4f},
        {"5 pixels up to the left", {-10, -10}, {-10, -10}, 1, 0, true, {-10, -10}, 9},
        {"200 pixels beside something else", {400, 60}, {-90, 300}, 1, 0, true, {400, 60}, 126},
        {"2 pixels beside some beyond counting", {4, 0}, {505, 0}, 1, 0, true, {4, 0}, 7.2f},
        {"nothing but white", {0, 0}, {0, 0}, 0, 1, false, {0, 0}, 6},
        {"hardly any votes", {40, 0}, {40, 0}, 0.03f, 0, false, {0, 0}, 18},
        {"a room with plain walls", {40, 0}, {-90, 300}, 0.1f, 0.9f, true, {40, 0}, 18},
        {"nothing but a small window", {30, 4}, {30, 4}, 0.02f, 0.98f, true, {30, 4}, 15},
        {"a pan past a picture on a plain wall", {80, 0}, {80, 0}, 0.04f, 0.96f, true, {80, 0}, 30},
        {"a bird that flies past a plain wall", {80, 0}, {80, 0}, 0.025f, 0.975f, false, {0, 0}, 30},
        {"a person before a plain wall", {40, 0}, {0, 0}, 0.2f, 0.8f, false, {0, 0}, 18},
        {"a slower one", {8, 0}, {0, 0}, 0.2f, 0.8f, false, {0, 0}, 8.4f},
        {"one who runs past a window", {-260, 0}, {20, -6}, 0.2f, 0.8f, true, {20, -6}, 12},
    };
    for (const auto& c : cases) {
        std::vector<BlockVector> vectors(blocks.width * blocks.height, c.most);
        for (size_t i = 0; i < vectors.size(); i += 4) vectors[i] = c.others;
        const Vote vote = count_votes(vectors, votes(c.share, c.undecided), {}, true);
        EXPECT_EQ(vote.is_clear, c.is_clear) << c.name;
        EXPECT_EQ(vote.motion.x, c.motion.x) << c.name;
        EXPECT_EQ(vote.motion.y, c.motion.y) << c.name;
        EXPECT_FLOAT_EQ(vote.range_x, c.range_x) << c.name;
    }
}

TEST(MotionVote, AFastPanIsFollowedInSpiteOfStrayBlocks) {
    std::vector<BlockVector> vectors(blocks.width * blocks.height, {-80, 0});
    for (const int i : {25, 50, 75}) vectors[i] = {20, -6};
    const Vote vote = count_votes(vectors, votes(0.2f, 0.8f), {}, true);
    EXPECT_TRUE(vote.is_clear);
    EXPECT_EQ(vote.motion.x, -80);
}

// Nothing but a ball before a plain wall: each of its blocks found another motion.
TEST(MotionVote, NoBlockMovesThePictureAlone) {
    std::vector<BlockVector> vectors(blocks.width * blocks.height);
    Votes ball = votes(0, 0.95f);
    for (const auto& [x, motion] :
         {std::pair{3, BlockVector{7, -15}}, {4, {52, -8}}, {5, {32, 0}}, {6, {36, -30}}}) {
        vectors[4 * blocks.width + x] = motion;
        ball.weights->row(4)[x] = 1.0f / inner;
    }
    EXPECT_FALSE(count_votes(vectors, ball, {}, true).is_clear);

    // Of 176x144 pixels, one block is a twelfth.
    constexpr ZelSize few{6, 5};
    vectors.assign(few.width * few.height, {36, -30});
    const Votes one{picture_of<float>(few, [](int x, int y) { return x == 2 && y == 2 ? 1 / 12.0f : 0; }),
                    11 / 12.0f};
    EXPECT_FALSE(count_votes(vectors, one, {}, true).is_clear);
}

// Ropes before the sky look the same wherever they are shifted along themselves.
TEST(MotionVote, BlocksThatSlideAlongLinesDoNotAgree) {
    std::vector<BlockVector> vectors;
    for (int i = 0; i < blocks.width * blocks.height; ++i) {
        const int way = 100 + 7 * i % 60;
        vectors.push_back({static_cast<int16_t>(-way), static_cast<int16_t>(-2 * way)});
    }
    const Vote vote = count_votes(vectors, votes(0.1f, 0.9f), {}, true);
    EXPECT_FALSE(vote.is_clear);
    EXPECT_EQ(vote.motion.x, 0);
}

TEST(MotionVote, HostsMaySayHowManyBlocksAMotionNeeds) {
    const std::vector<BlockVector> vectors(blocks.width * blocks.height, {20, 0});
    const Votes few = votes(0.06f, 0.94f);
    // Those that are enough by default are enough for hardly more, too.
    for (const auto& [needed, is_clear] :
         {std::pair{0.1f, true}, {0.11f, true}, {0.2f, false}, {2.0f, false}}) {
        EXPECT_EQ(count_votes(vectors, few, {.motion_min_area_low = needed}, true).is_clear, is_clear)
            << needed;
        EXPECT_TRUE(count_votes(vectors, few, {.motion_min_area_low = needed}, false).is_clear) << needed;
    }
    EXPECT_FALSE(count_votes(vectors, few, {.motion_min_area_high = 2}, false).is_clear);
    // And how much the plain wall counts against them
    for (const auto& [ratio, is_clear] : {std::pair{0.0f, true}, {0.5f, true}, {0.51f, true}, {1.0f, false}})
        EXPECT_EQ(count_votes(vectors, few, {.flat_thr_ratio = ratio}, true).is_clear, is_clear) << ratio;
}

TEST(MotionVote, WhiteAndFlatBlocksHaveNoSay) {
    const MotionMemory memory(blocks);
    // Left white, in the middle flat, right with detail
    const auto exposure = picture_of<uint8_t>(blocks, [](int x, int) { return x < 4 ? 255 : 100; });
    const auto detail =
        picture_of<uint8_t>({48, 40}, [](int x, int y) { return x < 32 ? 100 : 80 + (x + y) % 2 * 40; });
    const Votes votes = weigh_votes(exposure, detail, memory, {});
    EXPECT_EQ(votes.weights->row(5)[2], 0);
    EXPECT_EQ(votes.weights->row(5)[5], 0);
    EXPECT_FLOAT_EQ(votes.weights->row(5)[9], 1.0f / inner);
    EXPECT_NEAR(votes.undecided, 0.6, 1e-5);
}
}
