#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "zel/pyramid/operations.h"

namespace {
using Sides = std::vector<int>;

TEST(ZelPyramid, ListsItsLevels) {
    const struct {
        int level;
        ZelSize size;
        float rate;
        Sides widths, heights;
    } cases[] = {{20,
                  {640, 480},
                  2,
                  {640, 320, 160, 80, 40, 20, 10, 5, 3, 2, 1},
                  {480, 240, 120, 60, 30, 15, 8, 4, 2, 1, 1}},
                 {3, {640, 480}, 2, {640, 320, 160, 80}, {480, 240, 120, 60}},
                 {5, {5, 3}, 2, {5, 3, 2, 1}, {3, 2, 1, 1}},
                 {9, {1, 1}, 10, {1}, {1}},
                 {3, {5, 4}, std::nextafter(1.0f, 2.0f), {5, 4, 3, 2}, {4, 3, 2, 1}}};
    for (const auto& c : cases) {
        ZelPyramid* pyramid;
        ASSERT_EQ(zelImgPyramidCreate(&pyramid, c.level, c.size, c.rate), zelStsNoErr);
        Sides widths, heights;
        for (int i = 0; i <= pyramid->level; ++i) {
            widths.push_back(pyramid->pRoi[i].width);
            heights.push_back(pyramid->pRoi[i].height);
            EXPECT_EQ(pyramid->pImage[i], nullptr);
            EXPECT_EQ(pyramid->pStep[i], 0);
            EXPECT_DOUBLE_EQ(pyramid->pRate[i], std::pow(1.0 / c.rate, i));
        }
        EXPECT_EQ(widths, c.widths);
        EXPECT_EQ(heights, c.heights);
        EXPECT_EQ(zelImgPyramidFree(pyramid), zelStsNoErr);
    }
}

TEST(ZelPyramid, RefusesArguments) {
    const struct {
        int level;
        ZelSize size;
        float rate;
        ZelStatus status;
    } cases[] = {{1, {0, 5}, 2, zelStsSizeErr},     {1, {5, -1}, 2, zelStsSizeErr},
                 {1, {5, 5}, 1, zelStsBadArgErr},   {1, {5, 5}, 10.5, zelStsBadArgErr},
                 {1, {5, 5}, NAN, zelStsBadArgErr}, {0, {5, 5}, 2, zelStsBadArgErr}};
    for (const auto& c : cases) {
        ZelPyramid* pyramid = nullptr;
        EXPECT_EQ(zelImgPyramidCreate(&pyramid, c.level, c.size, c.rate), c.status);
        EXPECT_EQ(pyramid, nullptr);
        if (!c.level) continue;
        ZelSize least, most;
        EXPECT_EQ(zelImgPyramidDownRoi(c.size, &least, c.rate), c.status);
        EXPECT_EQ(zelImgPyramidUpRoi(c.size, &least, &most, c.rate), c.status);
    }
    EXPECT_EQ(zelImgPyramidCreate(nullptr, 1, {5, 5}, 2), zelStsNullPtrErr);
    EXPECT_EQ(zelImgPyramidFree(nullptr), zelStsNullPtrErr);
}

// Each side is reduced to the one whose range it lies in.
TEST(ZelPyramid, SizesShrinkAndGrowAlike) {
    const struct {
        float rate;
        Sides reduced;   // of 1, 2, 3 ...
    } cases[] = {{1.5f, {1, 1, 2, 3, 4, 4, 5, 6}}, {2, {1, 1, 2, 2, 3, 3, 4, 4}}, {3, {1, 1, 1, 2, 2, 2, 3}}};
    for (const auto& c : cases)
        for (int side = 1; side <= 3000; ++side) {
            ZelSize down, least, most;
            ASSERT_EQ(zelImgPyramidDownRoi({side, 1}, &down, c.rate), zelStsNoErr);
            if (side <= int(c.reduced.size())) EXPECT_EQ(down.width, c.reduced[side - 1]) << side;
            ASSERT_EQ(zelImgPyramidUpRoi(down, &least, &most, c.rate), zelStsNoErr);
            ASSERT_TRUE(least.width <= side && side <= most.width) << side << " at " << c.rate;
        }
}
}
