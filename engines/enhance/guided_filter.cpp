#include "engines/enhance/guided_filter.h"

#include <array>
#include <cmath>

#include "core/box.h"
#include "core/error.h"
#include "core/rounding.clh"
#include "core/vector_code.h"
#include "platform/parallel.h"

static constexpr int band = 16;   // of rows that share scratch memory

static void mean(Grid<uint16_t>& grid, int radius) {
    const double of_area = 1.0 / ((2 * radius + 1) * (2 * radius + 1));
    grid.samples = box_filtered<uint16_t>(
        Plane<const uint16_t>(grid.samples), radius, [](int v) { return v; },
        [=](int sum, int) { return box_mean(sum, of_area); });
}

// The samples of each block are added up, and so are their squares. Of both, `margin` more blocks continue
// the edges. `columns` is memory for the samples of whole blocks.
template <int scale> VECTOR_CODE static void add_up(Plane<const uint8_t> plane, int y, int margin,
                                                    int* columns, uint16_t* sums, int* squares) {
    constexpr int side = 1 << scale;
    const int end = margin + grid_size(plane.size(), scale).width;
    const uint8_t* rows[side];
    for (int i = 0; i < side; ++i) rows[i] = plane.nearest_row(y * side + i);
    const auto find = [&](auto* to, const auto& value) {
        block_sums<scale>(plane.width, columns, to + margin, [&](int i, int x) { return value(rows[i][x]); });
        std::fill_n(to, margin, columns[0] * side);
        std::fill_n(to + end, margin, columns[plane.width - 1] * side);
    };
    find(sums, [](int v) { return v; });
    find(squares, [](int v) { return v * v; });
}

// `rows` is memory for what lies within the radius, as for box_sums.
VECTOR_CODE static void find_lines(Plane<const uint16_t> block_sums, Plane<const int> block_squares, int y,
                                   const GuidedFilterParams& params, Plane<int> rows, uint16_t* a,
                                   uint16_t* b) {
    const int side = (2 * params.radius + 1) << params.scale;
    const double of_area = 1.0 / (side * side);
    int *const sums = rows.row(1), *const squares = rows.row(2);
    box_sums(block_sums, y, params.radius, rows.row(0), sums, [](int v) { return v; });
    box_sums(block_squares, y, params.radius, rows.row(0), squares, [](int v) { return v; });
    for (int x = 0; x < block_sums.width; ++x) {
        const double mean = sums[x] * of_area, variance = squares[x] * of_area - mean * mean;
        const double slope = std::max(variance, 0.0) / std::max(variance + params.epsilon, 1e-6);
        a[x] = to_nearest_even(slope * 32768);
        b[x] = to_nearest_even((1 - slope) * mean * 128);
    }
}

// So many blocks beyond the edges, the lines still change.
static int margin_of(const GuidedFilterParams& params) {
    constexpr int largest_side = 181;   // beyond it, sums of squares leave 32 bits
    require(params.scale >= 0 && params.scale <= 3 && params.radius >= 0 && params.epsilon >= 0 &&
                params.radius <= ((largest_side >> params.scale) - 1) / 2,
            "The guided filter's size is not valid.");
    return params.radius * (params.mean_coefficients ? 2 : 1) + 1;
}

Lines::Lines(Plane<const uint8_t> plane, const GuidedFilterParams& params)
    : a(grid_size(plane.size(), params.scale), margin_of(params)),
      b(grid_size(plane.size(), params.scale), a.margin) {
    const auto add = std::array{add_up<0>, add_up<1>, add_up<2>, add_up<3>}[params.scale];
    const int width = a.samples->width, radius = params.radius;
    parallel_for_bands(a.samples->height, band, [&](int begin, int end) {
        const ZelSize size{width, end - begin + 2 * radius};
        const Image<uint16_t> sums(size);
        const Image<int> squares(size), rows({std::max(width + 2 * radius, width << params.scale), 3});
        for (int y = 0; y < size.height; ++y)
            add(plane, begin + y - radius - a.margin, a.margin, rows->row(0), sums->row(y), squares->row(y));
        for (int y = begin; y < end; ++y)
            find_lines(sums, squares, y - begin + radius, params, rows, a.samples->row(y), b.samples->row(y));
    });
    if (!params.mean_coefficients) return;
    mean(a, params.radius);
    mean(b, params.radius);
}

// Puts detail back into filtered samples.
static void add_detail(const GuidedFilterParams& params, const uint8_t* original, uint8_t* filtered,
                       int count) {
    const float full = 255 * params.linear_gain;
    const int most = static_cast<int>(full);
    const int slope = static_cast<int>(full * 16.0 / (params.linear_thr1 - params.linear_thr0));
    for (int x = 0; x < count; ++x) {
        const int detail = original[x] - filtered[x];
        const int gain = std::min(rounded<4>((std::abs(detail) - params.linear_thr0) * slope), most);
        filtered[x] = std::clamp(filtered[x] + rounded<8>(detail * gain), 0, 255);
    }
}

template <int scale> VECTOR_CODE static void filter_row(const Lines& lines, const GuidedFilterParams& params,
                                                        int y, const uint8_t* from, uint8_t* to, int width) {
    for (int begin = 0; begin < width; begin += enlarged_at_once) {
        const int count = std::min(enlarged_at_once, width - begin);
        float a[enlarged_at_once], b[enlarged_at_once];
        enlarge<scale>(lines.a, begin, y, count, a);
        enlarge<scale>(lines.b, begin, y, count, b);
        uint8_t filtered[enlarged_at_once];
        for (int x = 0; x < count; ++x) filtered[x] = round_to_int(on_line(a[x], b[x], from[begin + x]));
        if (params.linear_enable) add_detail(params, from + begin, filtered, count);
        std::copy_n(filtered, count, to + begin);
    }
}

void follow_lines(const Lines& lines, const GuidedFilterParams& params, Plane<const uint8_t> src,
                  Plane<uint8_t> dst) {
    const auto filter = std::array{filter_row<0>, filter_row<1>, filter_row<2>, filter_row<3>}[params.scale];
    parallel_for(src.height, [&](int y) { filter(lines, params, y, src.row(y), dst.row(y), src.width); });
}

void ko_qv_guided_filter_tiled(const GuidedFilterParams& params, Plane<const uint8_t> src,
                               Plane<uint8_t> dst) {
    require(!params.linear_enable ||
                (params.linear_thr0 >= 0 && params.linear_thr0 < params.linear_thr1 &&
                 params.linear_thr1 <= 255 && params.linear_gain >= 0 && params.linear_gain < 16),
            "The guided filter's linear detail parameters are not valid.");
    follow_lines(Lines(src, params), params, src, dst);
}

// A row of lines a * sample / 2^15 + b / 2^7, one for each two samples of two rows, and one more
struct RowOfLines {
    uint16_t *a, *b;
};

// Finds each line by the 25 samples around the first of its four. `memory` has four rows as long as that of
// the lines. There are 2^scale lines to an epsilon.
template <int scale> VECTOR_CODE static void find_row_of_lines(const Grid<uint16_t>& epsilons,
                                                               Plane<const uint8_t> src, int row,
                                                               Plane<int> memory, RowOfLines to) {
    constexpr int area = 25;
    // Of the given epsilons: photographs lose a tenth more of their noise than at 1, and no texture.
    constexpr float strength = 4 / 3.0f;
    const int columns = src.width / 2;
    const uint8_t* rows[5];
    for (int i = 0; i < 5; ++i) rows[i] = src.nearest_row(2 * row + i - 2);
    struct Sums {
        uint16_t samples = 0;
        int squares = 0;
    };
    const auto down = [&](int x) {
        Sums sums;
        for (const uint8_t* const r : rows) {
            const uint16_t sample = r[x], square = sample * sample;
            sums.samples += sample, sums.squares += square;
        }
        return sums;
    };
    // A line takes the pair of columns before its own, its own, and the first of the next one.
    int *const pairs = memory.row(0) + 1, *const pair_squares = memory.row(1) + 1;
    int *const firsts = memory.row(2), *const first_squares = memory.row(3);
#pragma GCC ivdep   // the memory is apart
    for (int x = 0; x < columns; ++x) {
        const Sums first = down(2 * x), second = down(2 * x + 1);
        firsts[x] = first.samples, first_squares[x] = first.squares;
        pairs[x] = first.samples + second.samples, pair_squares[x] = first.squares + second.squares;
    }
    pairs[-1] = 2 * firsts[0], pair_squares[-1] = 2 * first_squares[0];
    const Sums last = down(src.width - 1);
    firsts[columns] = last.samples, first_squares[columns] = last.squares;
    for (int begin = 0; begin < columns; begin += enlarged_at_once) {
        const int count = std::min(enlarged_at_once, columns - begin);
        Enlarged epsilon;
        enlarge<scale>(epsilons, begin, row, count, epsilon);
        for (int i = 0; i < count; ++i) {
            const int x = begin + i, sum = pairs[x - 1] + pairs[x] + firsts[x + 1];
            const int squares = pair_squares[x - 1] + pair_squares[x] + first_squares[x + 1];
            // area^2 times as large. With a rounded mean it would be off by more than the noise.
            const float variance = area * squares - sum * sum;
            const float divisor = variance + strength * area * area / epsilon_one * epsilon[i];
            const int slope = round_to_int(variance * 32768 / std::max(divisor, 1.0f));
            to.a[x] = slope;
            to.b[x] = round_to_int(static_cast<float>(sum * (32768 - slope)) * (1.0f / (area * 256)));
        }
    }
    to.a[columns] = to.a[columns - 1], to.b[columns] = to.b[columns - 1];
}

// A row of samples between two rows of lines
VECTOR_CODE static void follow_rows_of_lines(RowOfLines above, RowOfLines below, const uint8_t* from,
                                             uint8_t* to, int width) {
    const auto sample = [=](int left, int right, uint8_t value) {
        const int a = above.a[left] + above.a[right] + below.a[left] + below.a[right],
                  b = above.b[left] + above.b[right] + below.b[left] + below.b[right];
        return rounded<17>(a * value + b * 256);
    };
#pragma GCC ivdep   // the planes are apart
    for (int x = 0; x < width / 2; ++x) {
        const uint8_t even = sample(x, x, from[2 * x]), odd = sample(x, x + 1, from[2 * x + 1]);
        to[2 * x] = even;
        to[2 * x + 1] = odd;
    }
    if (width % 2) to[width - 1] = sample(width / 2, width / 2, from[width - 1]);
}

void smooth_by_epsilons(const Grid<uint16_t>& epsilons, int block, Plane<const uint8_t> src,
                        Plane<uint8_t> dst) {
    const int columns = src.width / 2;
    require(columns > 0 && src.height > 1, "The plane is too small for the guided filter.");
    require(block == 4 || block == 8, "The guided filter knows blocks of 4 and 8 samples.");
    const auto find_lines = block == 8 ? find_row_of_lines<2> : find_row_of_lines<1>;
    parallel_for_bands((src.height + 1) / 2, band, [&](int begin, int end) {
        const Image<int> rows({columns + 1, 4});
        const Image<uint16_t> lines({columns + 1, 4});
        RowOfLines here{lines->row(0), lines->row(1)}, next{lines->row(2), lines->row(3)};
        find_lines(epsilons, src, begin, rows, here);
        for (int row = begin; row < end; ++row) {
            find_lines(epsilons, src, row + 1, rows, next);
            follow_rows_of_lines(here, here, src.row(2 * row), dst.row(2 * row), src.width);
            if (2 * row + 1 < src.height)
                follow_rows_of_lines(here, next, src.row(2 * row + 1), dst.row(2 * row + 1), src.width);
            std::swap(here, next);
        }
    });
}
