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
    const ko_qv_context context{&unit, nullptr, &memory};
    most_blocks = 2;
    {
        const ko_qv_warp_descr grid(&context, {1920, 1080}, 5);
        EXPECT_EQ(grid.table_width, 31);
        EXPECT_EQ(grid.table_height, 35);
        EXPECT_EQ(grid.last_block_width, 128);
        EXPECT_EQ(grid.last_block_height, 56);
        EXPECT_EQ(blocks, 2);
    }
    EXPECT_EQ(blocks, 0);
    most_blocks = 1;
    EXPECT_THROW(ko_qv_warp_descr(&context, {1920, 1080}, 5), std::bad_alloc);
    EXPECT_EQ(blocks, 0);
    EXPECT_ANY_THROW(ko_qv_warp_descr(nullptr, {8065, 1080}, 5));
}

TEST(WarpingGrid, SomeUnitsWantFineCoordinates) {
    ko_qv_acceleration_api unit{};
    EXPECT_EQ(ko_qv_isp_warp_mode(nullptr), 0);
    EXPECT_EQ(ko_qv_isp_warp_mode(&unit), 0);
    unit.isp_platform = 58206;
    EXPECT_EQ(ko_qv_isp_warp_mode(&unit), 2);
}
