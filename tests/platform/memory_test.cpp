#include "platform/memory.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

// The sanitizer ends the process instead.
#ifndef __SANITIZE_ADDRESS__
// In a process of its own, this is the first block of all.
TEST(PlatformMemory, ThereIsSomeAgainAfterItRanOut) {
    rlimit before;
    ASSERT_EQ(getrlimit(RLIMIT_AS, &before), 0);
    const rlimit none{1, before.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_AS, &none), 0);
    void* const refused = allocate_aligned(64 << 20, 64);
    setrlimit(RLIMIT_AS, &before);
    EXPECT_EQ(refused, nullptr);

    void* const block = allocate_aligned(64 << 20, 64);
    EXPECT_NE(block, nullptr);
    free_aligned(block);
}
#endif
