#include "engines/registration/warp_descr.h"

#include <new>

#include "core/error.h"
#include "core/memory.h"

void ko_qv_warp_descr::Release::operator()(int32_t* table) const { ko_qv_mem_free(context, table, size); }

static ko_qv_warp_descr::Table make_table(const ko_qv_context* context, int rows) {
    const uint32_t size = rows * ko_qv_warp_descr::row_length * sizeof(int32_t);
    void* const memory = ko_qv_mem_alloc(context, size);
    if (!memory) throw std::bad_alloc();
    return {static_cast<int32_t*>(memory), {context, size}};
}

static int blocks(int length, int block) { return (length + block - 1) / block; }

ko_qv_warp_descr::ko_qv_warp_descr(const ko_qv_context* context, ZelSize frame, int32_t init)
    : table_width(2 * blocks(frame.width, 128) + 1),
      table_height(2 * blocks(frame.height, 64) + 1),
      last_block_width(frame.width - 128 * (blocks(frame.width, 128) - 1)),
      last_block_height(frame.height - 64 * (blocks(frame.height, 64) - 1)),
      init_value(init) {
    require(table_width <= row_length, "The frame is too wide for a warping grid.");
    x_coords = make_table(context, table_height);
    y_coords = make_table(context, table_height);
}

int32_t ko_qv_isp_warp_mode(const ko_qv_acceleration_api* unit) {
    return unit && (unit->isp_platform == 47193 || unit->isp_platform == 58206) ? 2 : 0;
}
