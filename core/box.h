// Sums and means of the samples around each one.
#pragma once
#include <algorithm>

#include "core/view.h"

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
