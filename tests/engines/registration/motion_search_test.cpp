#include "engines/registration/motion_search.h"

#include <gtest/gtest.h>

#include <random>

#include "pipelines/vhdr/vhdr_target.h"
#include "platform/parallel.h"
#include "scenes/picture.h"

namespace {
constexpr ZelSize size{1920, 1080};
constexpr int margin = 256;

// Linear light around what the frames show
const Image<float>& scenery() {
    static const Image<float> light = [] {
        Image<float> image({size.width + 2 * margin, size.height + 2 * margin});
        const Surfaces surfaces(3);
        parallel_for(image->height, [&](int y) {
            for (int x = 0; x < image->width; ++x) image->row(y)[x] = surfaces(x, y).g;
        });
        return image;
    }();
    return light;
}

// The luma of a camera that moved, with a disc 300 pixels wide at a place of its own
Image<uint16_t> exposed(double dx, double dy, double disc_x, float share, uint32_t seed) {
    Image<uint16_t> luma(size);
    const int whole_x = std::floor(-dx), whole_y = std::floor(-dy);
    const float a = -dx - whole_x, b = -dy - whole_y;
    const Image<float>& light_around = scenery();   // whose own loop must not begin inside another
    parallel_for(size.height, [&](int y) {
        std::mt19937 bits(seed * 10000 + y);
        const float *const upper = light_around->row(margin + y + whole_y) + margin + whole_x,
                           *const lower = light_around->row(margin + y + whole_y + 1) + margin + whole_x;
        for (int x = 0; x < size.width; ++x) {
            float light = (upper[x] * (1 - a) + upper[x + 1] * a) * (1 - b) +
                          (lower[x] * (1 - a) + lower[x + 1] * a) * b;
            if (std::hypot(x - disc_x, y - 500) < 150) light = 0.6f;
            float noise = -2;   // and four numbers between 0 and 1
            for (uint32_t four = bits(), i = 0; i < 4; ++i) noise += (four >> 8 * i & 255) / 255.0f;
            light *= share;
            light += noise * std::sqrt(3 * (light / 40000 + 1e-7f));
            luma->row(y)[x] = std::lround(std::clamp(light, 0.0f, 1.0f) * 65535);
        }
    });
    return luma;
}

HalfPixels find(MotionSearch& search, const Image<uint16_t>& short_one, const Image<uint16_t>& long_one,
                float ratio) {
    const Image<uint16_t> grey({size.width, size.height / 2}), picture(size);
    const auto pair = vhdr_cpu()({{short_one, grey}, {long_one, grey}}, {picture, {}, {}});
    pair->build_pyramids(ratio);
    return search.find(*pair, {});
}

void expect_near(HalfPixels found, double dx, double dy) {
    EXPECT_NEAR(found.x / 2.0, dx, 0.5);
    EXPECT_NEAR(found.y / 2.0, dy, 0.5);
}

TEST(MotionSearch, FindsTheCamerasMotionBesideADiscThatMovesByItself) {
    const std::pair<double, double> motions[] = {{0, 0},   {0.25, 0}, {0.5, 0}, {1, 0},  {3, 0},
                                                 {3.5, 0}, {4, 0},    {5, 0},   {6, 0},  {16, 0},
                                                 {40, 0},  {100, 0},  {200, 0}, {0, 150}};
    const Image<uint16_t> long_one = exposed(0, 0, 700, 1, 1);
    for (const float ratio : {4.0f, 16.0f})
        for (const auto& [dx, dy] : motions) {
            SCOPED_TRACE(testing::Message() << dx << ", " << dy << " at 1 : " << ratio);
            MotionSearch search(size);
            expect_near(find(search, exposed(dx, dy, 740, 1 / ratio, 2), long_one, ratio), dx, dy);
        }
}

TEST(MotionSearch, FollowsAShakyVideo) {
    MotionSearch search(size);
    double x = 0, y = 0;
    for (int i = 0; i < 40; ++i) {
        SCOPED_TRACE(i);
        const double dx = 14 * std::sin(0.9 * i), dy = 11 * std::cos(1.3 * i);
        const float disc = 200 + 35 * i;
        const Image<uint16_t> long_one = exposed(x, y, disc, 1, 2 * i);
        const Image<uint16_t> short_one = exposed(x + dx, y + dy, disc + 17, 0.25f, 2 * i + 1);
        expect_near(find(search, short_one, long_one, 4), dx, dy);
        x += 2 * dx, y += 2 * dy;
    }
}

TEST(MotionSearch, FramesWithoutInnerBlocksAreNotAligned) {
    MotionSearch search({64, 64});
    const Image<uint16_t> luma({64, 64}), chroma({64, 32}), picture({64, 64});
    const auto pair = vhdr_cpu()({{luma, chroma}, {luma, chroma}}, {picture, {}, {}});
    const HalfPixels motion = search.find(*pair, {});
    EXPECT_EQ(motion.x, 0);
    EXPECT_EQ(motion.y, 0);
}

TEST(MotionSearch, StraysReturnToTheirPrediction) {
    const std::vector<BlockVector> predictions{{0, 0}, {0, 0}, {-100, 50}, {-100, 50}};
    std::vector<BlockVector> vectors{{100, 3}, {-61, 44}, {-160, 94}, {-39, 5}};
    const std::vector<BlockVector> expected{{0, 3}, {0, 44}, {-160, 94}, {-100, 50}};
    return_strays(predictions, vectors);
    for (size_t i = 0; i < vectors.size(); ++i) {
        EXPECT_EQ(vectors[i].x, expected[i].x) << i;
        EXPECT_EQ(vectors[i].y, expected[i].y) << i;
    }
}

TEST(MotionSearch, PredictionsLieBetweenCoarserBlocks) {
    const std::vector<BlockVector> coarser{{0, 0}, {16, 0}, {0, 32}, {16, 32}};
    const std::vector<BlockVector> fine = predicted(coarser, {2, 2}, {4, 3});
    const int across[] = {0, 8, 24, 32}, down[] = {0, 16, 48};
    for (int i = 0; i < 12; ++i) {
        EXPECT_EQ(fine[i].x, across[i % 4]) << i;
        EXPECT_EQ(fine[i].y, down[i / 4]) << i;
    }
}
}
