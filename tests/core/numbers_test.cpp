#include "core/numbers.h"

#include <gtest/gtest.h>

namespace {
TEST(Numbers, ShiftsRoundHalvesToEven) {
    const struct {
        int64_t value;
        int shift;
        int64_t result;
    } cases[] = {{1, 1, 0},    {3, 1, 2},    {5, 1, 2},   {7, 1, 4},          {-3, 1, -2},
                 {-1, 1, 0},   {6, 2, 2},    {10, 2, 2},  {14, 2, 4},         {11, 2, 3},
                 {-10, 2, -2}, {-11, 2, -3}, {-7, 0, -7}, {INT32_MAX, 31, 1}, {int64_t{255} << 40, 40, 255}};
    for (const auto& c : cases)
        EXPECT_EQ(ko_qv_round_shift(c.value, c.shift), c.result) << c.value << " >> " << c.shift;
}
}
