#include <algorithm>
#include <cmath>

#include "zel/resize/linear.h"
#include "zel/resize/specification.h"

using zel::byte_offset;

namespace {
// A part of the destination, and the source as seen from its first pixel
template <class Sample> struct Tile {
    const Sample* src;   // the picture's first pixel
    int64_t src_step;
    Sample* dst;
    int64_t dst_step;
    int x, y, width, height;

    const Sample* src_row(int y_in_src) const { return byte_offset(src, y_in_src * src_step); }
    Sample* dst_row(int row) const { return byte_offset(dst, row * dst_step); }
};

int first_source(const ZelResizeAxis& axis, int offset, int interpolation) {
    const double src = axis.src_length, dst = axis.dst_length;
    return static_cast<int>(interpolation == zelInterNearest ? std::floor(offset * src / dst)
                                                             : std::floor(offset * (src / dst)));
}

// What all resizes check first, and in this order.
template <class Sample> ZelStatus open(const Sample* src, int src_step, Sample* dst, int dst_step,
                                       ZelPoint offset, ZelSize size, const ZelResizeSpec* memory,
                                       const uint8_t* buffer, int interpolation, Tile<Sample>& tile) {
    if (!src || !dst || !memory || !buffer) return zelStsNullPtrErr;
    if (!size.width || !size.height) return zelStsNoOperation;
    const ZelResizeSpec& spec = *aligned(memory);
    if (spec.tag != ZelResizeSpec::valid) return zelStsContextMatchErr;
    if (size.width < 1 || size.height < 1) return zelStsSizeErr;
    if (sizeof(Sample) == 2 && (src_step | dst_step) & 1) return zelStsStepErr;
    if (offset.x < 0 || offset.y < 0 || offset.x >= spec.x.dst_length || offset.y >= spec.y.dst_length)
        return zelStsOutOfRangeErr;
    if (spec.interpolation != interpolation ||
        (interpolation == zelInterLinear && spec.sample_size != sizeof(Sample)))
        return zelStsNotSupportedModeErr;

    tile.src = byte_offset(src, -int64_t{first_source(spec.y, offset.y, interpolation)} * src_step) -
               first_source(spec.x, offset.x, interpolation);
    tile.src_step = src_step;
    tile.dst = dst;
    tile.dst_step = dst_step;
    tile.x = offset.x;
    tile.y = offset.y;
    tile.width = std::min(size.width, spec.x.dst_length - offset.x);
    tile.height = std::min(size.height, spec.y.dst_length - offset.y);
    return zelStsNoErr;
}

ZelStatus done(ZelSize size, const ZelResizeSpec& spec) {
    return size.width > spec.x.dst_length || size.height > spec.y.dst_length ? zelStsSizeWrn : zelStsNoErr;
}

template <class Sample> ZelStatus nearest(const Sample* src, int src_step, Sample* dst, int dst_step,
                                          ZelPoint offset, ZelSize size, const ZelResizeSpec* memory,
                                          const uint8_t* buffer) {
    Tile<Sample> tile;
    if (const ZelStatus wrong =
            open(src, src_step, dst, dst_step, offset, size, memory, buffer, zelInterNearest, tile))
        return wrong;
    const ZelResizeSpec& spec = *aligned(memory);
    const int32_t *const columns = spec.index(spec.x) + tile.x, *const rows = spec.index(spec.y) + tile.y;
    for (int y = 0; y < tile.height; ++y) {
        const Sample* const from = tile.src_row(rows[y]);
        Sample* const to = tile.dst_row(y);
        for (int x = 0; x < tile.width; ++x) to[x] = from[columns[x]];
    }
    return done(size, spec);
}

// Sides whose neighbours lie in memory
struct InMemory {
    bool top, bottom, left, right;
};
ZelStatus read_border(int border, InMemory& in_memory) {
    constexpr int type = 7, flags = 0xF0;
    if (border & ~(type | flags)) return zelStsBorderErr;
    if ((border & type) != zelBorderReplicate && (border & type) != zelBorderInMemory)
        return zelStsNotSupportedModeErr;
    const bool all = (border & type) == zelBorderInMemory;
    in_memory = {all || border & zelBorderInMemoryTop, all || border & zelBorderInMemoryBottom,
                 all || border & zelBorderInMemoryLeft, all || border & zelBorderInMemoryRight};
    return zelStsNoErr;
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

template <class Sample, class Weight, class Row, class Across, class Down>
void linear(const Tile<Sample>& tile, const ZelResizeSpec& spec, InMemory in_memory, uint8_t* buffer,
            const Across& across, const Down& down) {
    const int32_t* const rows = spec.index(spec.y) + tile.y;
    const Weight *const row_weights = spec.weights<Weight>(spec.y) + tile.y, *const weights =
                                                                                 spec.weights<Weight>(
                                                                                     spec.x) +
                                                                                 tile.x;
    const int last_row = spec.y.src_length - 1, last_column = spec.x.src_length - 1;

    // Columns, and then two rows, in the work buffer. Positions beside the source move into it: those pixels
    // are mixed below.
    int32_t* const columns =
        reinterpret_cast<int32_t*>((reinterpret_cast<uintptr_t>(buffer) + 63) & ~uintptr_t{63});
    const int left = in_memory.left ? INT32_MIN : 0, right = in_memory.right ? INT32_MAX : last_column - 1;
    std::transform(spec.index(spec.x) + tile.x, spec.index(spec.x) + tile.x + tile.width, columns,
                   [&](int32_t column) { return std::min(std::max(column, left), right); });
    const int64_t row_length = (int64_t{tile.width} + 7) & ~7;
    Row* const filtered[2] = {reinterpret_cast<Row*>(columns + row_length),
                              reinterpret_cast<Row*>(columns + row_length) + row_length};
    int64_t held[2] = {INT64_MIN, INT64_MIN};   // which source rows they are
    const auto filtered_row = [&](int row) {
        if (held[row & 1] != row) across(tile.src_row(row), columns, weights, filtered[row & 1], tile.width);
        held[row & 1] = row;
        return filtered[row & 1];
    };

    const int32_t* const true_columns = spec.index(spec.x) + tile.x;
    int begin = 0, end = tile.width;   // of the columns between two of the source's
    while (begin < end && true_columns[begin] < left) ++begin;
    while (end > begin && true_columns[end - 1] > right) --end;
    for (int y = 0; y < tile.height; ++y) {
        const int row = rows[y];
        Sample* const to = tile.dst_row(y);
        const bool above = row < 0 && !in_memory.top, below = row >= last_row && !in_memory.bottom;
        if (above || below) {
            const Sample* const edge = tile.src_row(above ? 0 : last_row);
            for (int x = 0; x < tile.width; ++x) {
                const bool beside = x < begin || x >= end;
                const int column = beside ? (x < begin ? 0 : last_column) : true_columns[x];
                to[x] = mixed(edge[column], edge[column + !beside], weights[x]);
            }
            continue;
        }
        down(filtered_row(row), filtered_row(row + 1), row_weights[y], to, tile.width);
        const Sample *const first = tile.src_row(row), *const second = tile.src_row(row + 1);
        if (begin > 0) std::fill_n(to, begin, mixed(first[0], second[0], row_weights[y]));
        if (end < tile.width)
            std::fill(to + end, to + tile.width,
                      mixed(first[last_column], second[last_column], row_weights[y]));
    }
}

template <class Sample> ZelStatus open_linear(const Sample* src, int src_step, Sample* dst, int dst_step,
                                              ZelPoint offset, ZelSize size, int border,
                                              const ZelResizeSpec* spec, const uint8_t* buffer,
                                              Tile<Sample>& tile, InMemory& in_memory) {
    if (const ZelStatus wrong =
            open(src, src_step, dst, dst_step, offset, size, spec, buffer, zelInterLinear, tile))
        return wrong;
    return read_border(border, in_memory);
}
}

ZelStatus zelImgResizeNearest_8u_c1(const uint8_t* src, int src_step, uint8_t* dst, int dst_step,
                                    ZelPoint offset, ZelSize tile, const ZelResizeSpec* spec,
                                    uint8_t* buffer) {
    return nearest(src, src_step, dst, dst_step, offset, tile, spec, buffer);
}
ZelStatus zelImgResizeNearest_16u_c1(const uint16_t* src, int src_step, uint16_t* dst, int dst_step,
                                     ZelPoint offset, ZelSize tile, const ZelResizeSpec* spec,
                                     uint8_t* buffer) {
    return nearest(src, src_step, dst, dst_step, offset, tile, spec, buffer);
}

ZelStatus zelImgResizeLinear_8u_c1(const uint8_t* src, int src_step, uint8_t* dst, int dst_step,
                                   ZelPoint offset, ZelSize size, int border, const uint8_t*,
                                   const ZelResizeSpec* memory, uint8_t* buffer) {
    Tile<uint8_t> tile;
    InMemory in_memory;
    if (const ZelStatus wrong =
            open_linear(src, src_step, dst, dst_step, offset, size, border, memory, buffer, tile, in_memory))
        return wrong;
    const ZelResizeSpec& spec = *aligned(memory);
    if (spec.form == ZelResizeForm::fixed)
        linear<uint8_t, uint32_t, int16_t>(tile, spec, in_memory, buffer, zelResizeAcrossFixed_8u,
                                           zelResizeDownFixed_8u);
    else
        linear<uint8_t, float, float>(tile, spec, in_memory, buffer, zelResizeAcross_8u, zelResizeDown_8u);
    return done(size, spec);
}
ZelStatus zelImgResizeLinear_16u_c1(const uint16_t* src, int src_step, uint16_t* dst, int dst_step,
                                    ZelPoint offset, ZelSize size, int border, const uint16_t*,
                                    const ZelResizeSpec* memory, uint8_t* buffer) {
    Tile<uint16_t> tile;
    InMemory in_memory;
    if (const ZelStatus wrong =
            open_linear(src, src_step, dst, dst_step, offset, size, border, memory, buffer, tile, in_memory))
        return wrong;
    const ZelResizeSpec& spec = *aligned(memory);
    linear<uint16_t, float, float>(tile, spec, in_memory, buffer, zelResizeAcross_16u, zelResizeDown_16u);
    return done(size, spec);
}
