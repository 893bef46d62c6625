#include "engines/registration/warp_descr.h"

#include <gtest/gtest.h>

#include <new>

TEST(WarpingGrid, CoversTheFrameAndReturnsItsTables) {
    static int most_blocks, blocks;   // of the host
    ko_qv_acceleration_api unit{};
    ko_qv_memory_callbacks memory = {[](void*, uint32_t size) -> void* {
                                         EXPECT_EQ(size, 17920u);
                                         return blocks < most_blocks ? ++blocks, malloc(size) : nullptr;
                                     },
                                     [](void*, void* block, uint32_t) { --blocks, free(block); }};
    const ko_qv_context context{&unit, &memory};
    most_blocks = 2;
    {
        const ko_qv_warp_descr grid(&context, {1920, 1080});
        EXPECT_EQ(grid.table_width, 31);
        EXPECT_EQ(grid.table_height, 35);
        EXPECT_EQ(grid.last_block_width, 128);
        EXPECT_EQ(grid.last_block_height, 56);
        EXPECT_EQ(blocks, 2);
    }
    EXPECT_EQ(blocks, 0);
    most_blocks = 1;
    EXPECT_THROW(ko_qv_warp_descr(&context, {1920, 1080}), std::bad_alloc);
    EXPECT_EQ(blocks, 0);
    EXPECT_ANY_THROW(ko_qv_warp_descr(nullptr, {8065, 1080}));
}

TEST(WarpingGrid, SomeUnitsWantFineCoordinates) {
    ko_qv_acceleration_api unit{};
    EXPECT_EQ(ko_qv_isp_warp_mode(nullptr), 0);
    EXPECT_EQ(ko_qv_isp_warp_mode(&unit), 0);
    unit.isp_platform = 58206;
    EXPECT_EQ(ko_qv_isp_warp_mode(&unit), 2);
}

TEST(WarpingGrid, VerticesFollowTheMotion) {
    constexpr ZelSize size{4096, 3072};
    const ko_qv_context context{};
    ko_qv_warp_descr grid(&context, size);
    const auto scaled = [](double down) { return Motion{{1, 0, 0, 0, down, (1 - down) * 1600, 0, 0, 1}}; };
    const struct {
        const char* name;
        Motion motion;
        bool accepted;
        int rows;   // that a row of blocks needs
    } cases[] = {{"none", no_motion, true, 34},
                 {"5 rows up", {{1, 0, 0, 0, 1, -5, 0, 0, 1}}, true, 34},
                 {"20.5 rows down", {{1, 0, 0, 0, 1, 20.5, 0, 0, 1}}, true, 34},
                 {"more than the margin", {{1, 0, 0, 0, 1, 121, 0, 0, 1}}, false, 0},
                 {"higher", scaled(1.05), true, 36},
                 {"much lower", scaled(0.9), false, 0}};
    for (const int mode : {0, 2}) {
        const int scale = mode == 2 ? 1024 : 16;
        for (const auto& c : cases) {
            SCOPED_TRACE(c.name);
            ASSERT_EQ(ko_qv_warp_calc_coordinates(grid, size, c.motion, mode), c.accepted);
            if (!c.accepted) continue;
            EXPECT_EQ(grid.channel_height, c.rows);
            const int at = 7 * ko_qv_warp_descr::row_length + 3;   // row 7, column 3
            EXPECT_EQ(grid.x_coords[at], (192 + 64 * 3) * scale);
            // Positions count from the padded frame, motions from the picture.
            EXPECT_NEAR(grid.y_coords[at], (128 + c.motion(64 * 3, 32 * 7).y) * scale, 1);
        }
    }
}
