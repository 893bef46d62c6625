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

#include <new>

// The system hands out memory page by page, and first pictures would spend half their time on that: the pool
// takes large pages, and cuts blocks of all sizes from them.
constexpr size_t large_page = 2 << 20;

static void* fetch(intptr_t, size_t& bytes) {
    bytes = (bytes + large_page - 1) / large_page * large_page;
    void* const found =
        mmap(nullptr, bytes + large_page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (found == MAP_FAILED) return nullptr;
    // The first whole large page in there; what lies around them goes back.
    char* const start = static_cast<char*>(found);
    const size_t before = -reinterpret_cast<uintptr_t>(start) % large_page;
    if (before) munmap(start, before);
    munmap(start + before + bytes, large_page - before);
    madvise(start + before, bytes, MADV_HUGEPAGE);
    return start + before;
}
static int give_back(intptr_t, void* memory, size_t bytes) { return munmap(memory, bytes); }

// Throws where there is no memory for it. Then the next call tries again.
static rml::MemoryPool* pool() {
    static rml::MemoryPool* const pool = [] {
        rml::MemoryPool* made = nullptr;
        const rml::MemPoolPolicy policy(fetch, give_back, large_page);
        if (rml::pool_create_v1(0, &policy, &made) != rml::POOL_OK) throw std::bad_alloc();
        return made;
    }();
    return pool;
}

void* allocate_aligned(size_t bytes, size_t alignment) {
    try {
        return rml::pool_aligned_malloc(pool(), bytes, alignment);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}
void free_aligned(void* block) {
    if (block) rml::pool_free(pool(), block);
}
#endif
