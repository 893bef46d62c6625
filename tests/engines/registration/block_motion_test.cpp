#include "engines/registration/block_motion.h"

#include <gtest/gtest.h>

#include "core/opencl/kernel.h"
#include "engines/registration/block_motion.clh"
#include "scenes/picture.h"
#include "tests/support/noise.h"

namespace {
std::vector<BlockVector> search(const Image<uint8_t>& plane, const Image<uint8_t>& other,
                                std::vector<BlockVector> predictions = {}) {
    const ZelSize blocks = blocks_of_plane(plane->size());
    predictions.resize(blocks.width * blocks.height);
    std::vector<BlockVector> found(blocks.width * blocks.height);
    find_blocks(plane, other, predictions, found);
    return found;
}

// A picture of 1920x1080 at half its size
Image<uint8_t> scene(double dx, double dy) {
    const Surfaces surfaces(1);
    const auto colour = [&](double x, double y) { return surfaces(2 * x - dx, 2 * y - dy); };
    return std::move(rendered({960, 540}, {}, colour).luma);
}

// Variance of a block's samples; none where it shows white
double texture(const Image<uint8_t>& plane, int left, int top) {
    double sum = 0, squares = 0;
    for (int i = 0; i < block_samples; ++i) {
        const int sample = plane->row(top + i / block_side)[left + i % block_side];
        if (sample == 255) return 0;
        sum += sample, squares += sample * sample;
    }
    return squares / block_samples - sum * sum / block_samples / block_samples;
}

TEST(BlockMotion, FindsTextureToAQuarterSample) {
    const Image<uint8_t> plane = scene(0, 0);
    const ZelSize blocks = blocks_of_plane(plane->size());
    for (const double moved : {0.0, 0.5, 1.0, 7.5, 20.0, 27.0}) {
        const std::vector<BlockVector> found = search(plane, scene(moved, -moved / 2));
        int right = 0, count = 0;
        for (int y = 1; y < blocks.height - 2; ++y)
            for (int x = 1; x < blocks.width - 1; ++x) {
                if (texture(plane, x * block_side, y * block_side) <= 8) continue;
                const BlockVector vector = found[y * blocks.width + x];
                right += std::abs(vector.x - 2 * moved) <= 1 && std::abs(vector.y + moved) <= 1;
                ++count;
            }
        EXPECT_GT(count, 500) << moved;
        EXPECT_GE(right, 0.97 * count) << moved;
    }
}

TEST(BlockMotion, WhereAllPlacesAreEqualThePredictedOneIsTaken) {
    const Image<uint8_t> grey = picture_of<uint8_t>({33, 17}, [](int, int) { return 90; });
    const std::vector<BlockVector> predictions{{0, 0}, {1, -1}, {2, -2}, {5, 6}, {-6, -1000}, {1001, 31}};
    const std::vector<BlockVector> whole{{0, 0}, {0, 0}, {4, -4}, {4, 8}, {-8, -1000}, {1000, 32}};
    const std::vector<BlockVector> found = search(grey, grey, predictions);
    for (size_t i = 0; i < whole.size(); ++i) {
        EXPECT_EQ(found[i].x, whole[i].x) << i;
        EXPECT_EQ(found[i].y, whole[i].y) << i;
    }
}

// Lines that repeat every 8 samples fit at several places.
TEST(BlockMotion, OfEqualPlacesTheNearestThenTheLeftmostAndUppermostWins) {
    const auto lines = [](int dx, int dy) {
        return picture_of<uint8_t>({80, 80}, [=](int x, int y) {
            return ((x - dx) % 8 == 0 ? 60 : 0) + ((y - dy) % 8 == 0 ? 90 : 0) + 20;
        });
    };
    const struct {
        int dx, dy, x, y;
    } cases[] = {{3, 5, 3, -3}, {4, 4, -4, -4}, {4, 0, -4, 0}, {0, 4, 0, -4}};
    for (const auto& [dx, dy, x, y] : cases) {
        const BlockVector middle = search(lines(0, 0), lines(dx, dy))[2 * 5 + 2];
        EXPECT_EQ(middle.x, 4 * x) << dx << ", " << dy;
        EXPECT_EQ(middle.y, 4 * y) << dx << ", " << dy;
    }
}

TEST(BlockMotion, IsTheSameOnDevices) {
    ko_qv_context context{};
    ko_qv_opencl_handler& device = *opencl_device(context);
    ko_qv_opencl_kernel blocks_found(device, "engines/registration/block_motion", "blocks_found");
    for (const ZelSize size : {ZelSize{16, 16}, {33, 17}, {131, 77}, {960, 540}}) {
        const auto part = [&](int left, int top) {
            const Surfaces surfaces(2);
            return std::move(rendered(size, {identity, 0.01f, 7}, [&](double x, double y) {
                                 return surfaces(x + left, y + top);
                             }).luma);
        };
        const Image<uint8_t> plane = part(0, 0), other = part(5, -3);
        const ZelSize blocks = blocks_of_plane(size);
        Noise random;
        for (const int farthest : {0, 50, 8000}) {   // in quarters; the last ones lead outside
            std::vector<BlockVector> predictions(blocks.width * blocks.height), found = predictions;
            for (BlockVector& p : predictions)
                for (int16_t* const at : {&p.x, &p.y})
                    *at = farthest ? random.sample<int16_t>() % farthest : 0;
            const DeviceMemory result(device, found.data(), found.size() * sizeof found[0]);
            blocks_found.run_groups(blocks, items_of_block, DeviceImage<const uint8_t>(device, plane),
                                    DeviceImage<const uint8_t>(device, other),
                                    DeviceMemory(device, static_cast<const void*>(predictions.data()),
                                                 predictions.size() * sizeof predictions[0]),
                                    result);
            result.map<BlockVector>();
            const std::vector<BlockVector> expected = search(plane, other, predictions);
            for (size_t i = 0; i < found.size(); ++i)
                ASSERT_TRUE(found[i].x == expected[i].x && found[i].y == expected[i].y)
                    << "block " << i << " of " << size.width << "x" << size.height << ", up to " << farthest;
        }
    }
}
}
