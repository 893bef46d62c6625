#include "platform/parallel.h"

#include <gtest/gtest.h>
#include <tbb/global_control.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

#include <atomic>
#include <chrono>
#include <stdexcept>
#include <thread>
#include <utility>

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

TEST(ParallelFor, AnErrorLeavesNoOtherLoopHalfDone) {
    std::atomic<int> done = 0;
    const auto body = [&](int i) {
        if (i == 0)
            return parallel_for(2000, [&](int) {
                std::this_thread::sleep_for(std::chrono::microseconds(20));
                ++done;
            });
        for (int wait = 0; !done && wait < 1000; ++wait)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        throw std::runtime_error("1");
    };
    EXPECT_THROW(parallel_for(2, body), std::runtime_error);
    EXPECT_EQ(done, 2000);
}

// A host may compose several pictures in a loop of its own, and each locks what they share.
TEST(ParallelFor, WhoWaitsForALoopBeginsNothingElse) {
    static thread_local bool is_waiting = false;
    std::atomic<int> begun_while_waiting = 0;
    const auto compose = [&](int) {
        begun_while_waiting += is_waiting;
        parallel_for(4, [](int) {
            const bool before = std::exchange(is_waiting, true);
            parallel_for(4, [](int) { std::this_thread::sleep_for(std::chrono::microseconds(50)); });
            is_waiting = before;
        });
    };
    // With few threads, none has a picture of the host's to begin.
    const tbb::global_control most(tbb::global_control::max_allowed_parallelism, 16);
    tbb::task_arena(16).execute([&] { tbb::parallel_for(0, 400, compose); });
    EXPECT_EQ(begun_while_waiting, 0);
}
