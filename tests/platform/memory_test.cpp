#include "platform/memory.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <random>
#include <thread>

// Small ones and planes, at the alignments of rows and of pages, come and go in any order.
TEST(PlatformMemory, BlocksKeepWhatIsInThem) {
    struct Block {
        uint8_t* data = nullptr;
        size_t bytes = 0;
    } blocks[30];
    std::mt19937 random;
    for (int i = 0; i < 3000; ++i) {
        const uint8_t place = random() % std::size(blocks);
        const size_t alignment = i % 5 ? 64 : 4096;
        auto& [data, bytes] = blocks[place];
        ASSERT_EQ(std::find_if(data, data + bytes, [=](uint8_t byte) { return byte != place; }), data + bytes)
            << "block " << int{place} << " in step " << i;
        free_aligned(data);
        bytes = 1 + random() % (i % 2 ? 5000 : 500000);
        data = static_cast<uint8_t*>(allocate_aligned(bytes, alignment));
        ASSERT_TRUE(data);
        ASSERT_EQ(reinterpret_cast<uintptr_t>(data) % alignment, 0u);
        std::fill_n(data, bytes, place);
    }
    for (const Block& block : blocks) free_aligned(block.data);
}

// In a process of its own, this is the first block of all.
TEST(PlatformMemory, ThereIsSomeAgainAfterItRanOut) {
    rlimit before;
    ASSERT_EQ(getrlimit(RLIMIT_AS, &before), 0);
    const rlimit none{1, before.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_AS, &none), 0);
    void* const refused = allocate_aligned(1 << 30, 64);   // more than other tests leave free
    setrlimit(RLIMIT_AS, &before);
    EXPECT_EQ(refused, nullptr);

    void* const block = allocate_aligned(64 << 20, 64);
    EXPECT_NE(block, nullptr);
    free_aligned(block);
}

TEST(PlatformMemory, PlanesTakeTheRoomOfOthersWhateverTheirSizes) {
    constexpr size_t size = 512 << 20;   // more than other tests leave free
    char* const large = static_cast<char*>(allocate_aligned(size, 64));
    free_aligned(large);
    for (int round = 0; round < 2; ++round) {   // What was cut apart becomes one again.
        void* parts[4];
        for (void*& part : parts) part = allocate_aligned(size / 8 * (round + 1), 64);
        for (void* const part : parts)
            EXPECT_LT(static_cast<uintptr_t>(static_cast<char*>(part) - large), size);
        for (void* const part : parts) free_aligned(part);
    }
    EXPECT_EQ(allocate_aligned(size, 64), large);
    free_aligned(large);
}

TEST(PlatformMemory, AChildOfABusyProcessHasSomeToo) {
    const auto use = [] {
        for (const size_t bytes : {1 << 20, 1 << 16, 1 << 10}) free_aligned(allocate_aligned(bytes, 64));
    };
    std::atomic<bool> is_over{false};
    std::thread busy([&] {
        while (!is_over) use();
    });
    int ended = 0;
    for (int i = 0; i < 200 && !ended; ++i) {
        const pid_t child = fork();
        if (!child) alarm(10), use(), _exit(0);
        waitpid(child, &ended, 0);
    }
    is_over = true;
    busy.join();
    EXPECT_EQ(ended, 0);
}
