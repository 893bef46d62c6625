// Planes that are smaller than the picture by a power of two, each of whose samples stands for a block of it:
// how they are summed up, and enlarged again.
#pragma once
#include <algorithm>
#include <type_traits>

#include "core/image.h"
#include "core/numbers.h"
#include "platform/parallel.h"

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
// With the margin that `enlarge` reads, which repeats the edges
inline Grid<uint16_t> grid_of(Plane<const uint16_t> blocks) {
    return grid_of<uint16_t>(blocks.size(), 1, [=](int x, int y) {
        return blocks.nearest_row(y)[std::clamp(x, 0, blocks.width - 1)];
    });
}
inline ZelSize grid_size(ZelSize size, int scale) {
    const auto length = [scale](int full) { return (full + (1 << scale) - 1) >> scale; };
    return {length(size.width), length(size.height)};
}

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
