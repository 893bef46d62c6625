#include "platform/parallel.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>

TEST(ParallelFor, NestedLoopsCoverEveryIndexOnce) {
    std::atomic<int> calls[20][30] = {};
    parallel_for(20, [&](int y) { parallel_for(30, [&](int x) { ++calls[y][x]; }); });
    for (const auto& row : calls)
        for (const auto& count : row) EXPECT_EQ(count, 1);
}

TEST(ParallelFor, ExceptionsReachTheCaller) {
    EXPECT_THROW(parallel_for(100,
                              [](int i) {
                                  if (i == 57) throw std::runtime_error("57");
                              }),
                 std::runtime_error);
}
