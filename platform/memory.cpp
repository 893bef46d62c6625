#include "platform/memory.h"

#ifdef KO_QV_SANITIZE   // the sanitizer watches the system's heap alone
#include <cstdlib>
void* allocate_aligned(size_t bytes, size_t alignment) {
    void* block;
    return posix_memalign(&block, alignment, bytes) ? nullptr : block;
}
void free_aligned(void* block) { free(block); }
#else
#include <tbb/scalable_allocator.h>
void* allocate_aligned(size_t bytes, size_t alignment) { return scalable_aligned_malloc(bytes, alignment); }
void free_aligned(void* block) { scalable_aligned_free(block); }
#endif
