#include <array>
#include <cmath>

#include "zel/resize/linear.h"
#include "zel/resize/taps.h"
#include "zel/resize/tile.h"

using namespace zel;

namespace {
template <class Sample> void nearest(const Tile<Sample>& tile) {
    const ZelResizeSpec& spec = tile.spec;
    const int32_t *const columns = spec.index(spec.x) + tile.x, *const rows = spec.index(spec.y) + tile.y;
    for (int y = 0; y < tile.height; ++y) {
        const Sample* const from = tile.src_row(rows[y]);
        Sample* const to = tile.dst_row(y);
        for (int x = 0; x < tile.width; ++x) to[x] = from[columns[x]];
    }
}

// Brings source rows to the destination's width, each once, and makes destination rows of those around them.
//     across(source row, first column, out, count), down(rows, y, first column, count)
// Where samples beyond the source take part, `at_edge(y, first column, end column)` writes the pixels.
template <class Row, class Sample, class Across, class Down, class AtEdge>
void resize_rows(const Tile<Sample>& tile, const Across& across, const Down& down, const AtEdge& at_edge) {
    const ZelResizeSpec& spec = tile.spec;
    const int32_t *const columns = spec.index(spec.x) + tile.x, *const rows = spec.index(spec.y) + tile.y;
    const int taps = spec.y.taps;
    int begin = 0, end = tile.width;   // of the columns within the source
    while (begin < end && !tile.columns.holds(columns[begin], taps)) ++begin;
    while (end > begin && !tile.columns.holds(columns[end - 1], taps)) --end;

    Row* const buffer = aligned<Row>(tile.buffer);
    const int64_t row_length = (int64_t{tile.width} + 7) & ~7;
    int64_t held[6];   // which source row lies in which part of the buffer
    std::fill_n(held, taps, INT64_MIN);
    for (int y = 0; y < tile.height; ++y) {
        const bool inside = begin < end && tile.rows.holds(rows[y], taps);
        at_edge(y, 0, inside ? begin : tile.width);
        if (!inside) continue;
        at_edge(y, end, tile.width);
        const Row* around[6];
        for (int k = 0; k < taps; ++k) {
            const int64_t row = int64_t{rows[y]} - (taps / 2 - 1) + k, place = (row + taps) % taps;
            Row* const out = buffer + place * row_length;
            if (held[place] != row) across(tile.src_row(row), begin, out, end - begin);
            held[place] = row;
            around[k] = out;
        }
        down(around, y, begin, end - begin);
    }
}

// Beside the source's edge only one direction is left to mix, with a rounding of its own.
template <class Sample> Sample mixed(Sample a, Sample b, uint32_t weight) {
    const uint32_t sum = a * (weight & 0xFFFF) + b * (weight >> 16);
    return static_cast<Sample>((sum + 8192 + (sum >> 14 & 1)) >> 14);
}
template <class Sample> Sample mixed(Sample a, Sample b, float weight) {
    const float difference = static_cast<float>(b) - a;
    const double value = zelDispatchLevel == zelCpuLevelPortable ? a + double{difference} * weight
                         : sizeof(Sample) == 2 && zelDispatchLevel == zelCpuLevelAvx2
                             ? std::fma(difference, weight, float(a))
                             : a + difference * weight;
    return static_cast<Sample>(std::nearbyint(value));
}

template <class Weight, class Row, class Sample, class Across, class Down>
void mix(const Tile<Sample>& tile, const Across& across, const Down& down) {
    const ZelResizeSpec& spec = tile.spec;
    const int32_t *const columns = spec.index(spec.x) + tile.x, *const rows = spec.index(spec.y) + tile.y;
    const Weight* const weights = spec.weights<Weight>(spec.x) + tile.x;
    const Weight* const row_weights = spec.weights<Weight>(spec.y) + tile.y;
    resize_rows<Row>(
        tile,
        [&](const Sample* src, int x, Row* out, int count) {
            across(src, columns + x, weights + x, out, count);
        },
        [&](const Row* const* around, int y, int x, int count) {
            down(around[0], around[1], row_weights[y], tile.dst_row(y) + x, count);
        },
        [&](int y, int begin, int end) {
            const int64_t above = tile.rows.nearest(rows[y]), below = tile.rows.nearest(int64_t{rows[y]} + 1);
            const Sample *const first = tile.src_row(above), *const second = tile.src_row(below);
            Sample* const to = tile.dst_row(y);
            for (int x = begin; x < end; ++x) {
                const int64_t left = tile.columns.nearest(columns[x]),
                              right = tile.columns.nearest(int64_t{columns[x]} + 1);
                to[x] = above == below ? mixed(first[left], first[right], weights[x])
                                       : mixed(first[left], second[left], row_weights[y]);
            }
        });
}

template <class Sample> void linear(const Tile<Sample>& tile) {
    if constexpr (sizeof(Sample) == 1)
        if (tile.spec.form == ZelResizeForm::fixed)
            return mix<uint32_t, int16_t>(tile, zelResizeAcrossFixed_8u, zelResizeDownFixed_8u);
    mix<float, float>(tile, by_type<Sample>(zelResizeAcross_8u, zelResizeAcross_16u),
                      by_type<Sample>(zelResizeDown_8u, zelResizeDown_16u));
}

// Cubic and Lanczos are weighted sums.
template <class Sample> void weighted(const Tile<Sample>& tile) {
    const ZelResizeSpec& spec = tile.spec;
    const int taps = spec.x.taps;
    const ZelResizeColumns columns{taps, spec.index(spec.x) + tile.x, spec.weights<float>(spec.x) + tile.x,
                                   spec.x.dst_length};
    const auto weights_of_row = [&](int y) {
        std::array<float, 6> weights;
        for (int k = 0; k < taps; ++k)
            weights[k] = spec.weights<float>(spec.y)[int64_t{k} * spec.y.dst_length + tile.y + y];
        return weights;
    };
    resize_rows<float>(
        tile,
        [&](const Sample* src, int x, float* out, int count) {
            by_type<Sample>(zelResizeTapsAcross_8u, zelResizeTapsAcross_16u)(src, columns.from(x), out,
                                                                             count);
        },
        [&](const float* const* around, int y, int x, int count) {
            by_type<Sample>(zelResizeTapsDown_8u, zelResizeTapsDown_16u)(around, weights_of_row(y).data(),
                                                                         taps, tile.dst_row(y) + x, count);
        },
        [&](int y, int begin, int end) {
            const Sample* around[6];
            for (int k = 0; k < taps; ++k)
                around[k] = tile.src_row(
                    tile.rows.nearest(int64_t{spec.index(spec.y)[tile.y + y]} - (taps / 2 - 1) + k));
            by_type<Sample>(zelResizeTapsAtEdge_8u, zelResizeTapsAtEdge_16u)(
                around, weights_of_row(y).data(), columns.from(begin),
                {tile.columns.first, tile.columns.last}, tile.dst_row(y) + begin, end - begin);
        });
}
}

ZEL_RESIZE(zelImgResizeNearest_8u_c1, uint8_t, zelInterNearest, nearest)
ZEL_RESIZE(zelImgResizeNearest_16u_c1, uint16_t, zelInterNearest, nearest)

ZEL_RESIZE_WITH_BORDER(zelImgResizeLinear_8u_c1, uint8_t, zelInterLinear, linear)
ZEL_RESIZE_WITH_BORDER(zelImgResizeLinear_16u_c1, uint16_t, zelInterLinear, linear)
ZEL_RESIZE_WITH_BORDER(zelImgResizeCubic_8u_c1, uint8_t, zelInterCubicBC, weighted)
ZEL_RESIZE_WITH_BORDER(zelImgResizeCubic_16u_c1, uint16_t, zelInterCubicBC, weighted)
ZEL_RESIZE_WITH_BORDER(zelImgResizeLanczos_8u_c1, uint8_t, zelInterLanczos, weighted)
ZEL_RESIZE_WITH_BORDER(zelImgResizeLanczos_16u_c1, uint16_t, zelInterLanczos, weighted)
