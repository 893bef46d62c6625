#include "zel/image/arith/accumulate.h"

#include <gtest/gtest.h>

TEST(Accumulation, RoundsAfterEachStep) {
    const int8_t lowest = -128, highest = 127;
    const uint8_t one = 1;
    const uint16_t white = 65535;
    const float third = 1 / 3.f;
    float sum = 0.5f;
    ZelAccumulate<int8_t>::add(&lowest, 1, &sum, 4, {1, 1});
    EXPECT_EQ(sum, -127.5f);
    ZelAccumulate<int8_t>::add_product(&lowest, 1, &highest, 1, &(sum = 0), 4, {1, 1});
    EXPECT_EQ(sum, -16256);
    ZelAccumulate<uint16_t>::add_square(&white, 2, &(sum = 0), 4, {1, 1});
    EXPECT_EQ(sum, 0x1p32f - 0x1p17f);
    ZelAccumulate<float>::add_square(&third, 4, &(sum = -third * third), 4, {1, 1});
    EXPECT_EQ(sum, 0);
    ZelAccumulate<uint8_t>::approach(&one, 1, &(sum = 0x1p25f), 4, {1, 1}, 1);
    EXPECT_EQ(sum, 0);
}
