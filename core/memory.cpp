#include "core/memory.h"

#include "core/context.h"
#include "core/numbers.h"
#include "platform/memory.h"
#include "platform/system.h"

static void* whole_pages(int64_t bytes) {
    return allocate_aligned(round_up(bytes, page_size()), page_size());
}

PlaneMemory ko_qv_alloc_plane(int width, int rows, int element_size) {
    const int64_t stride = round_up(int64_t{width} * element_size, 64);
    if (width < 1 || rows < 1 || stride > INT32_MAX / rows) return {};
    return {whole_pages(stride * rows), static_cast<int>(stride)};
}
void ko_qv_free_plane(void* plane) { free_aligned(plane); }

static bool host_has_memory(const ko_qv_context* context) {
    return context && context->acceleration && context->memory && context->memory->alloc &&
           context->memory->free;
}

void* ko_qv_mem_alloc(const ko_qv_context* context, uint32_t size) {
    return host_has_memory(context) ? context->memory->alloc(context->acceleration->host_handle, size)
                                    : whole_pages(size);
}
void ko_qv_mem_free(const ko_qv_context* context, void* block, uint32_t size) {
    if (host_has_memory(context))
        context->memory->free(context->acceleration->host_handle, block, size);
    else
        free_aligned(block);
}
