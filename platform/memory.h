#pragma once
#include <cstddef>

// Null where there is no memory. `alignment` is at most a page. Blocks that were freed keep their pages for
// the next ones: giving a plane back to the system and fetching it again costs more than most work on it.
void* allocate_aligned(size_t bytes, size_t alignment);
void free_aligned(void* block);   // ignores null
