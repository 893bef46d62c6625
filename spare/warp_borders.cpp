#include "spare/warp_borders.h"

#include <algorithm>

WarpBorders warp_borders(const ko_qv_warp_descr& grid, ZelSize frame, int32_t mode) {
    const auto [padded, margin] = ko_qv_warp_envelope_size(frame);
    const int bits = fraction_bits(mode);
    const int last_column = grid.table_width - 1,
              last_row = (grid.table_height - 1) * ko_qv_warp_descr::row_length;
    const auto border = [&](int beyond) {
        return beyond > 0 ? std::max(beyond >> bits, 2) / 2 * 2 + 12 : 10;
    };
    // By the two corners of a side
    const auto before = [&](const ko_qv_warp_descr::Table& table, int corner, int begin) {
        return border((begin - (std::min(table[0], table[corner]) >> bits)) << bits);
    };
    const auto after = [&](const ko_qv_warp_descr::Table& table, int corner, int end) {
        return border(std::max(table[last_row + last_column], table[corner]) - (end << bits));
    };
    return {before(grid.y_coords, last_column, margin.y),
            after(grid.y_coords, last_row, padded.height - margin.y),
            before(grid.x_coords, last_row, margin.x),
            after(grid.x_coords, last_column, padded.width - margin.x)};
}
