#include "core/tiles.h"

#include <gtest/gtest.h>

#include "tests/support/noise.h"

namespace {
TEST(Tiles, CopiesShowThePlaneWithItsEdgesRepeated) {
    constexpr int border = 8;
    const Image<uint16_t> plane = noise<uint16_t>({130, 67});
    const std::vector<ZelRect> tiles = ko_qv_roi_matrix(plane->size(), {64, 64});
    ASSERT_EQ(tiles.size(), 6u);
    for (const ZelRect& tile : tiles) {
        const auto copy = ko_qv_get_roi<uint16_t>(*plane.operator->(), widened(tile, border));
        const auto narrow =
            ko_qv_get_roi<uint8_t>(*plane.operator->(), widened(tile, border), {zelBorderConstant, 7});
        for (int y = 0; y < copy->height; ++y)
            for (int x = 0; x < copy->width; ++x) {
                const int px = tile.x + x - border, py = tile.y + y - border;
                const int cx = std::clamp(px, 0, 129), cy = std::clamp(py, 0, 66);
                ASSERT_EQ(copy->row(y)[x], plane->row(cy)[cx]);
                ASSERT_EQ(narrow->row(y)[x],
                          cx != px || cy != py ? 7 : std::min<int>(plane->row(cy)[cx], 255));
            }
    }
}

TEST(Tiles, SidesAreMultiplesOf64WithinTheBudget) {
    const struct {
        ZelSize plane;
        int margin;
        ZelSize tile;
        size_t count;
    } cases[] = {
        {{1920, 1080}, 0, {512, 512}, 12},
        {{1920, 1080}, 4, {448, 448}, 15},
        {{300, 200}, 0, {300, 200}, 1},
        {{300, 200}, 600, {64, 64}, 20},
    };
    for (const auto& c : cases) {
        const ZelSize tile = ko_qv_roi_tile_size(c.plane, c.margin);
        EXPECT_EQ(tile.width, c.tile.width);
        EXPECT_EQ(tile.height, c.tile.height);
        EXPECT_EQ(ko_qv_roi_matrix(c.plane, tile).size(), c.count);
    }
}
}
