#include "spare/warp_gdc.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "core/error.h"
#include "platform/parallel.h"

namespace {
constexpr int block_width = 64, block_height = 32;

void demand(bool condition, const char* sentence) {
    if (!condition) throw Error(KO_QV_ERR_GENERAL, sentence);
}

// Where the source has a block's corners, in fractions of a sample: above left and right, below left and
// right
struct Tetragon {
    int64_t x[4], y[4];
};

Tetragon tetragon(const ko_qv_warp_descr& grid, int halvings, int column, int row) {
    Tetragon t;
    for (int i = 0; i < 4; ++i) {
        const int at = ((row + i / 2) << halvings) * grid.row_length + ((column + i % 2) << halvings);
        t.x[i] = grid.x_coords[at] >> halvings;
        t.y[i] = grid.y_coords[at] >> halvings;
    }
    return t;
}

// `sample` gets a position in the source and its fractions. It reads `reach` more columns and rows.
void fill(Plane<const uint8_t> src, const Tetragon& t, int fraction_bits, int reach, Plane<uint8_t> block,
          const auto& sample) {
    const int64_t fractions = (1 << fraction_bits) - 1;
    for (int y = 0; y < block.height; ++y) {
        const auto along_row = [y](const int64_t(&corner)[4]) {
            const int64_t left = corner[0] * (block_height - y) + corner[2] * y,
                          right = corner[1] * (block_height - y) + corner[3] * y;
            return [=](int x) { return (left * (block_width - x) + right * x) >> 11; };   // 64 * 32
        };
        const auto px = along_row(t.x), py = along_row(t.y);
        for (const int end : {0, block.width - 1}) {   // what lies between them is inside, too
            const int64_t column = px(end) >> fraction_bits, row = py(end) >> fraction_bits;
            demand(row >= 0 && row + reach < src.height, "Index y of input pixel is out of range!");
            demand(column >= 0 && column + reach < src.width, "Index x of input pixel is out of range!");
        }
        uint8_t* const to = block.row(y);
        for (int x = 0; x < block.width; ++x) {
            const int64_t column = px(x), row = py(x);
            to[x] = sample(src.row(row >> fraction_bits) + (column >> fraction_bits), column & fractions,
                           row & fractions);
        }
    }
}

// The unit has weights in sixteenths.
auto bilinear(int stride, int fraction_bits) {
    return [=](const uint8_t* at, int64_t fx, int64_t fy) -> uint8_t {
        const int wx = fx >> (fraction_bits - 4), wy = fy >> (fraction_bits - 4);
        const auto across = [wx](const uint8_t* row) { return row[0] * (16 - wx) + row[1] * wx; };
        return (across(at) * (16 - wy) + across(at + stride) * wy) >> 8;
    };
}

// Calls body(tetragon, block) for the blocks of a plane.
void for_each_block(const ko_qv_warp_descr& grid, int halvings, Plane<uint8_t> dst, const auto& body) {
    const int columns =
        std::min((grid.table_width - 1) >> halvings, (dst.width + block_width - 1) / block_width);
    const int rows =
        std::min((grid.table_height - 1) >> halvings, (dst.height + block_height - 1) / block_height);
    parallel_for(rows, [&](int row) {
        for (int column = 0; column < columns; ++column) {
            const int x = block_width * column, y = block_height * row;
            body(tetragon(grid, halvings, column, row), dst.part({x, y, std::min(block_width, dst.width - x),
                                                                  std::min(block_height, dst.height - y)}));
        }
    });
}

int reach_of(GdcInterpolation interpolation) {
    constexpr int reaches[] = {0, 0, 1, 3};
    return reaches[static_cast<int>(interpolation)];
}

// Refuses what the unit can't do: blocks that are too steep, or need more of the source than its buffer
// holds.
void check_block(Tetragon t, const GdcSettings& s) {
    constexpr int64_t one = 1024;
    constexpr uint64_t buffer = 2048;   // samples
    const int64_t first_x = std::min(t.x[0], t.x[2]) / (32 * one) * (32 * one),
                  first_y = std::min(t.y[0], t.y[1]) / one * one;
    for (int i = 0; i < 4; ++i) t.x[i] -= first_x, t.y[i] -= first_y;
    // The unit knows no negative numbers: to it, what lies before the buffer's first sample is far behind it.
    const auto pixel = [](int64_t at) -> int64_t { return static_cast<uint32_t>(at) / one; };

    const auto steepest = [](const int64_t(&corner)[4], int apart, int steps) {   // along two edges
        const int64_t a = corner[apart] - corner[0], b = corner[3] - corner[3 - apart];
        return std::max(std::abs(a), std::abs(b)) / steps;
    };
    const int64_t down_x = steepest(t.x, 2, block_height), down_y = steepest(t.y, 2, block_height),
                  across_x = steepest(t.x, 1, block_width), across_y = steepest(t.y, 1, block_width);
    const int point = s.performance_point;
    const int64_t steep_x = (point >= 2 ? down_x : 0) + (point % 2 ? across_x : 0),
                  steep_y = (point >= 2 ? down_y : 0) + (point % 2 ? across_y : 0);
    const bool takes_nearest = s.interpolation <= GdcInterpolation::nearest_mapped;
    const int64_t most = takes_nearest ? 3 * one : 2 * one;
    demand(point == 0 || s.interpolation == GdcInterpolation::four_taps || std::max(steep_x, steep_y) <= most,
           "Coordinates not allowed with selected performance point!");
    demand(point != 3 || s.interpolation != GdcInterpolation::nearest_mapped,
           "Coordinates not allowed with selected performance point!");

    // Line by line the buffer is as wide as the block needs, column by column as high; that leaves so many
    // lines or columns.
    const int reach = reach_of(s.interpolation), more = point ? 3 : reach;
    const int64_t right = pixel(std::max(t.x[1], t.x[3])), low = pixel(std::max(t.y[2], t.y[3]));
    const uint64_t needed = s.by_columns ? low + 1 + reach : (right + 64 + reach) / 64 * 64;
    int64_t room = needed <= buffer ? buffer / std::bit_ceil(needed) : 0;
    demand(s.by_columns ? room >= 64 : room >= 1, "WOI not configured properly!");
    if (s.by_columns && room == 64)
        demand(right + 1 + more <= 64, "WOI configured to 64x32, not enough space for sliding to the right!");
    else if (s.by_columns)
        room -= 64;

    // Some points do two lines at once, and want both ends to lean the same way.
    const bool in_pairs = s.by_columns ? point % 2 : point >= 2;
    const int apart = s.by_columns ? 1 : 2, lines = s.by_columns ? block_width : block_height;
    const auto &leaning = s.by_columns ? t.y : t.x, &ends = s.by_columns ? t.x : t.y;
    const int64_t lean = leaning[apart] - leaning[0], other_lean = leaning[3] - leaning[3 - apart];
    demand(!in_pairs || (lean >= 0 ? other_lean >= 0 : other_lean <= 0),
           "Tetragon shape not allowed with selected performance point!");
    for (int i = 0; i < lines; i += in_pairs ? 2 : 1) {
        const int64_t first = (ends[0] * (lines - i) + ends[apart] * i) / lines,
                      last = (ends[3 - apart] * (lines - i) + ends[3] * i) / lines;
        const int64_t between = std::abs(pixel(first) - pixel(last)),
                      unread = last % one == 0 && pixel(last) > pixel(first);
        demand(more + 1 + between - unread <= room, "Not enough room in WOI to process current tetragon!");
    }
}
}

void warp_plane_gdc_v1(Plane<const uint8_t> src, const ko_qv_warp_descr& grid, int halvings,
                       Plane<uint8_t> dst) {
    for_each_block(grid, halvings, dst, [&](const Tetragon& t, Plane<uint8_t> block) {
        fill(src, t, 4, 1, block, bilinear(src.stride, 4));
    });
}

void warp_plane_gdc_v2(Plane<const uint8_t> src, const ko_qv_warp_descr& grid, int halvings,
                       Plane<uint8_t> dst, const GdcSettings& s) {
    const auto nearest = [](const uint8_t* at, int64_t, int64_t) { return at[0]; };
    const auto mapped = [&](const uint8_t* at, int64_t, int64_t) -> uint8_t {
        return s.coefficients[*at % 4][*at / 4];
    };
    const auto four_taps = [&, stride = src.stride](const uint8_t* at, int64_t fx, int64_t fy) -> uint8_t {
        const auto sum = [&](const auto& samples, int64_t fraction) {
            int64_t sum = 0;
            for (int i = 0; i < 4; ++i) sum += int64_t{samples[i]} * s.coefficients[3 - i][fraction];
            return std::clamp<int64_t>(sum / 4096, 0, 255);
        };
        const int64_t rows[] = {sum(at, fx), sum(at + stride, fx), sum(at + 2 * stride, fx),
                                sum(at + 3 * stride, fx)};
        return sum(rows, fy);
    };
    for_each_block(grid, halvings, dst, [&](const Tetragon& t, Plane<uint8_t> block) {
        check_block(t, s);
        const auto fill_by = [&](const auto& sample) {
            fill(src, t, 10, reach_of(s.interpolation), block, sample);
        };
        switch (s.interpolation) {
            case GdcInterpolation::nearest: return fill_by(nearest);
            case GdcInterpolation::nearest_mapped: return fill_by(mapped);
            case GdcInterpolation::bilinear: return fill_by(bilinear(src.stride, 10));
            case GdcInterpolation::four_taps: return fill_by(four_taps);
        }
    });
}
