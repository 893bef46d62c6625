#include "spare/tiles.h"

#include <gtest/gtest.h>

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
        const std::vector<ZelRect> tiles = ko_qv_roi_matrix(c.plane, tile);
        EXPECT_EQ(tiles.size(), c.count);
        EXPECT_EQ(tiles.back().x + tiles.back().width, c.plane.width);
        EXPECT_EQ(tiles.back().y + tiles.back().height, c.plane.height);
    }
}
