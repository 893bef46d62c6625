// Smooths a plane but keeps its edges: around each sample, the result is a straight line over what is there.
#pragma once
#include <algorithm>
#include <type_traits>

#include "core/box.h"
#include "core/convert.h"
#include "core/image.h"
#include "core/numbers.h"
#include "platform/parallel.h"

struct GuidedFilterParams {
    int scale = 0;     // one line for each block of 2^scale x 2^scale samples; at most 3
    int radius = 1;    // in blocks; a box has at most 181 samples a side
    int epsilon = 0;   // more smooths more; in squared levels
    bool mean_coefficients = false;
    // Puts detail back: none at `linear_thr0`, `linear_gain` of it from `linear_thr1` on. Weaker detail is
    // turned around.
    bool linear_enable = false;
    int linear_thr0 = 0, linear_thr1 = 255;
    float linear_gain = 1;   // below 16
};

// The two planes may be one.
void ko_qv_guided_filter_tiled(const GuidedFilterParams& params, Plane<const uint8_t> src,
                               Plane<uint8_t> dst);

// Calls filter(src, dst) for U and for V, as planes of their own. The two pictures may be one.
template <class Filter> void filter_colours(Frame src, Nv12<uint8_t> dst, const Filter& filter) {
    const auto from = channels_of<const uint8_t>(src);
    const auto to = channels_of<uint8_t>(dst);
    parallel_for(2, [&](int i) {
        const Image<uint8_t> plane(from[1].size()), filtered(from[1].size());
        copy(from[1 + i], {plane, 1});
        filter(Plane<const uint8_t>(plane), Plane<uint8_t>(filtered));
        copy({filtered, 1}, to[1 + i]);
    });
}

// A reduced plane that goes on for `margin` samples beyond each side
template <class Sample> struct Grid {
    Grid(ZelSize size, int margin_samples)
        : samples({size.width + 2 * margin_samples, size.height + 2 * margin_samples}),
          margin(margin_samples) {}

    Plane<Sample> plane() const { return samples; }
    const Sample* row(int y) const { return samples->row(within(y, samples->height)) + margin; }
    Sample* row(int y) { return samples->row(y + margin) + margin; }
    Sample at(int x, int y) const { return row(y)[within(x, samples->width) - margin]; }

    Image<Sample> samples;
    int margin;

  private:
    int within(int i, int length) const { return std::clamp(i + margin, 0, length - 1); }
};
template <class Sample, class Formula>
Grid<Sample> grid_of(ZelSize size, int margin, const Formula& formula) {
    Grid<Sample> grid(size, margin);
    parallel_for(size.height + 2 * margin, [&](int row) {
        const int y = row - margin;
        Sample* const to = grid.row(y);
        for (int x = -margin; x < size.width + margin; ++x) to[x] = formula(x, y);
    });
    return grid;
}
Grid<uint16_t> grid_of(Plane<const uint16_t> blocks);   // with the margin that `enlarge` reads
inline ZelSize grid_size(ZelSize size, int scale) {
    const auto length = [scale](int full) { return (full + (1 << scale) - 1) >> scale; };
    return {length(size.width), length(size.height)};
}

// The same in two steps, for callers that need the lines themselves. The samples around a block follow the
// line a * sample / 2^15 + b / 2^7.
struct Lines {
    Lines(Plane<const uint8_t> plane, const GuidedFilterParams& params);
    Grid<uint16_t> a, b;
};
void follow_lines(const Lines& lines, const GuidedFilterParams& params, Plane<const uint8_t> src,
                  Plane<uint8_t> dst);
inline float on_line(float a, float b, float sample) { return (a * sample + b * 256) / 32768; }

// A line for each 2x2 samples, by the 5x5 around the first of them, and an epsilon for each block of 4x4 or
// 8x8 samples, in units of 1 / epsilon_one. The grid has a margin of 1. The planes are distinct.
inline constexpr int epsilon_one = 16;
void smooth_by_epsilons(const Grid<uint16_t>& epsilons, int block, Plane<const uint8_t> src,
                        Plane<uint8_t> dst);

// So much of a row of the full plane that it stays in the first-level cache
constexpr int enlarged_at_once = 512;
using Enlarged = uint16_t[enlarged_at_once];

// `count` samples of row y of the full plane, linearly between the grid's, and rounded if they are whole
// numbers. Each of the grid's lies in the middle of 2^scale x 2^scale samples. `first` is a multiple of
// 2^scale. For functions that begin with VECTOR_CODE.
template <int scale, class Sample>
void enlarge(const Grid<uint16_t>& grid, int first, int y, int count, Sample (&out)[enlarged_at_once]) {
    // Sample k of f lies (2 * k + 1 - f) / (2 * f) samples of the grid beside one of them.
    constexpr int f = 1 << scale, whole = 2 * f;
    if constexpr (f == 1) {
        std::copy_n(grid.row(y) + first, count, out);
    } else {
        const int place = 2 * (y % f) + 1 - f, share = std::abs(place), beside = place < 0 ? -1 : 1;
        const uint16_t* const near = grid.row(y / f) + first / f - 1;
        const uint16_t* const far = grid.row(y / f + beside) + first / f - 1;
        const auto down = [=](int i) { return near[i] * (whole - share) + far[i] * share; };
        for (int i = 0; i < (count + f - 1) / f; ++i) {
            const int left = down(i), here = down(i + 1), right = down(i + 2);
            for (int k = 0; k < f; ++k) {
                const int across = 2 * k + 1 - f;
                const int sum = here * whole + (across < 0 ? here - left : right - here) * across;
                if constexpr (std::is_floating_point_v<Sample>)
                    out[i * f + k] = sum * (1.0f / (whole * whole));
                else
                    out[i * f + k] = rounded<2 * scale + 2>(sum);
            }
        }
    }
}

// Sums over a row of blocks of 2^scale x 2^scale samples. Their row i counts value(i, x) in column x; beyond
// the last column, it repeats. `columns` is memory for whole blocks.
template <int scale, class Sum, class Value>
void block_sums(int width, int* columns, Sum* sums, const Value& value) {
    constexpr int side = 1 << scale;
#pragma GCC ivdep   // the memory is apart
    for (int x = 0; x < width; ++x) {
        columns[x] = 0;
        for (int i = 0; i < side; ++i) columns[x] += value(i, x);
    }
    const int count = (width + side - 1) / side;
    std::fill(columns + width, columns + count * side, columns[width - 1]);
    for (int x = 0; x < count; ++x) {
        int sum = 0;
        for (int i = 0; i < side; ++i) sum += columns[x * side + i];
        sums[x] = sum;
    }
}
