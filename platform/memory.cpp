#include "platform/memory.h"

#ifdef KO_QV_SANITIZE   // the sanitizer watches the system's heap alone
#include <cstdlib>
void* allocate_aligned(size_t bytes, size_t alignment) {
    void* block;
    return posix_memalign(&block, alignment, bytes) ? nullptr : block;
}
void free_aligned(void* block) { free(block); }
#else
#include <sys/mman.h>
#include <tbb/scalable_allocator.h>

#include <algorithm>

void* allocate_aligned(size_t bytes, size_t alignment) {
    // First pictures spend much of their time on fetching memory, less in large pages. Of these a block gets
    // as many as it fills but for a sixteenth: a luma plane of 1920x1080 is one.
    constexpr size_t large_page = 2 << 20;
    const size_t filled = (bytes + large_page / 16) / large_page * large_page;
    if (!filled) return scalable_aligned_malloc(bytes, alignment);
    void* const block = scalable_aligned_malloc(std::max(bytes, filled), large_page);
    if (block) madvise(block, filled, MADV_HUGEPAGE);
    return block;
}
void free_aligned(void* block) { scalable_aligned_free(block); }
#endif
