#pragma once
#include <memory>
#include <new>

#include "include/ko_qv.h"

// Memory for a plane: it starts at a page, its rows at multiples of 64 bytes, and it ends with a whole page,
// so that devices can use it in place.
struct PlaneMemory {
    void* data;   // null if there is no such plane
    int stride;   // in bytes
};
PlaneMemory ko_qv_alloc_plane(int width, int rows, int element_size);
void ko_qv_free_plane(void* plane);

// Memory that the host's image-processing unit can reach, where the context has the functions for it. Release
// it with the same context and size.
void* ko_qv_mem_alloc(const ko_qv_context* context, uint32_t size);
void ko_qv_mem_free(const ko_qv_context* context, void* block, uint32_t size);

// The same, owned. The context must outlive it.
struct ReleaseMemory {
    const ko_qv_context* context;
    uint32_t size;
    void operator()(void* block) const { ko_qv_mem_free(context, block, size); }
};
template <class T> using UnitMemory = std::unique_ptr<T[], ReleaseMemory>;
template <class T> UnitMemory<T> unit_memory(const ko_qv_context* context, uint32_t count) {
    const uint32_t size = count * sizeof(T);
    void* const block = ko_qv_mem_alloc(context, size);
    if (!block) throw std::bad_alloc();
    return {static_cast<T*>(block), {context, size}};
}
