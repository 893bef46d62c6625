#include "engines/registration/warp_descr.h"

#include <cmath>

#include "core/error.h"

static int blocks(int length, int block) { return (length + block - 1) / block; }

ko_qv_warp_descr::ko_qv_warp_descr(const ko_qv_context* context, ZelSize frame)
    : table_width(2 * blocks(frame.width, 128) + 1),
      table_height(2 * blocks(frame.height, 64) + 1),
      last_block_width(frame.width - 128 * (blocks(frame.width, 128) - 1)),
      last_block_height(frame.height - 64 * (blocks(frame.height, 64) - 1)) {
    require(frame.width <= most_columns, "The frame is too wide for a warping grid.");
    x_coords = unit_memory<int32_t>(context, table_height * row_length);
    y_coords = unit_memory<int32_t>(context, table_height * row_length);
}

int32_t ko_qv_isp_warp_mode(const ko_qv_acceleration_api* unit) {
    return unit && (unit->isp_platform == 47193 || unit->isp_platform == 58206) ? 2 : 0;
}

bool ko_qv_warp_calc_coordinates(ko_qv_warp_descr& grid, ZelSize frame, const Motion& motion, int32_t mode) {
    const auto [padded, margin] = ko_qv_warp_envelope_size(frame);
    const ZelSize blocks{padded.width - 2 * margin.x, padded.height - 2 * margin.y};
    if (exceeds(Envelope(frame), blocks, motion)) return false;

    const int bits = fraction_bits(mode), last_row = grid.table_height - 1,
              last_column = grid.table_width - 1;
    const zel::Point origin{double(margin.x), double(margin.y)};
    const Motion from = moved_origin(motion, origin, origin);
    const auto at = [&](const ko_qv_warp_descr::Table& table, int row, int column) -> int32_t& {
        return table[row * ko_qv_warp_descr::row_length + column];
    };
    const auto &xs = grid.x_coords, &ys = grid.y_coords;
    int highest = 0;   // block
    for (int row = 0; row <= last_row; ++row)
        for (int column = 0; column <= last_column; ++column) {
            const zel::Point p = from(margin.x + 64 * column, margin.y + 32 * row);
            const auto fixed = [&](double position) { return std::lround(std::ldexp(position, bits)); };
            const int64_t x = fixed(p.x), y = fixed(p.y);
            // Colours, at half the size, are mixed with the next ones.
            if (x < 0 || x >= int64_t{padded.width - 2} << bits || y < 0 ||
                y >= int64_t{padded.height - 2} << bits)
                return false;
            at(xs, row, column) = static_cast<int32_t>(x);
            at(ys, row, column) = static_cast<int32_t>(y);
            if (row && column)
                highest =
                    std::max(highest, std::max(at(ys, row, column - 1), at(ys, row, column)) -
                                          std::min(at(ys, row - 1, column - 1), at(ys, row - 1, column)));
        }
    grid.channel_height = ((highest + (1 << bits) - 1) >> bits) + 2;
    return grid.channel_height >= 32 && grid.channel_height <= 48;
}
