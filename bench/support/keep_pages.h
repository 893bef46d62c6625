#pragma once
#include <malloc.h>

// For yardsticks that allocate large blocks: without this, most of their time would go into page faults.
inline void keep_pages() {
    mallopt(M_MMAP_THRESHOLD, 1 << 30);
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
}
