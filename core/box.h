// Sums and means of the samples around each one.
#pragma once
#include <algorithm>

#include "core/image.h"
#include "platform/parallel.h"

// Sums over the (2 * radius + 1)^2 samples around each of a row. Beyond the edges, these repeat.
// `Sum` must hold them; the smaller, the faster. `columns` is memory for 2 * radius more than a row has.
template <class Sum, class Sample, class Value>
void box_sums(Plane<Sample> plane, int y, int radius, Sum* columns, Sum* sums, const Value& value) {
    const int width = plane.width;
    // Two at a time, since the loops wait for memory.
    Sum* const down = columns + radius;
    const Sample* const row = plane.row(y);
    for (int x = 0; x < width; ++x) down[x] = value(row[x]);
    for (int j = 1; j <= radius; ++j) {
        const Sample *const above = plane.nearest_row(y - j), *const below = plane.nearest_row(y + j);
        for (int x = 0; x < width; ++x) down[x] += value(above[x]) + value(below[x]);
    }
    std::fill_n(columns, radius, down[0]);
    std::fill_n(down + width, radius, down[width - 1]);
    std::copy_n(down, width, sums);
    for (int i = 1; i <= radius; ++i)
        for (int x = 0; x < width; ++x) sums[x] += down[x - i] + down[x + i];
}
// To the nearest: the area is odd, so there are no halves.
inline int box_mean(int sum, double of_area) {
    return static_cast<int>(sum * of_area + (sum < 0 ? -0.5 : 0.5));
}

// A plane of result(sum, sample): of the values within the radius, and of what lies in their middle
template <class To, class Sum = int, class Sample, class Value, class Result>
Image<To> box_filtered(Plane<const Sample> from, int radius, const Value& value, const Result& result) {
    Image<To> to(from.size());
    parallel_for_bands(from.height, 16, [&](int begin, int end) {
        const Image<Sum> rows({from.width + 2 * radius, 2});
        Sum* const sums = rows->row(1);
        for (int y = begin; y < end; ++y) {
            box_sums(from, y, radius, rows->row(0), sums, value);
            std::transform(sums, sums + from.width, from.row(y), to->row(y), result);
        }
    });
    return to;
}
