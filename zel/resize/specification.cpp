#include "zel/resize/specification.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>

namespace {
constexpr int64_t alignment = 64, record = 180;

int64_t round_up_32(int64_t x) { return (x + 31) & ~int64_t{31}; }

// How many source samples a destination sample of super-sampling covers at most, and for how many it goes on
// until the pattern repeats
int64_t super_table_length(int src, int dst) {
    const int common = std::gcd(src, dst), p = src / common, q = dst / common;
    return int64_t{q} * (p / q + std::min(p % q, 2));
}

bool any(ZelSize a, ZelSize b, bool (*test)(int)) {
    return test(a.width) || test(a.height) || test(b.width) || test(b.height);
}

ZelStatus check_sizes(ZelSize src, ZelSize dst, int interpolation) {
    const int least = interpolation == zelInterLinear                                        ? 2
                      : interpolation == zelInterCubicBC || interpolation == zelInterLanczos ? 4
                                                                                             : 1;
    if (any(src, dst, [](int length) { return length < 0; })) return zelStsSizeErr;
    if (std::min(src.width, src.height) < least) return zelStsSizeErr;
    if (interpolation == zelInterSuper && (src.width < dst.width || src.height < dst.height))
        return zelStsSizeErr;
    return zelStsNoErr;
}

ZelStatus get_size(ZelSize src, ZelSize dst, int interpolation, int antialiasing, int* spec_size,
                   int* init_size) {
    if (!spec_size || !init_size) return zelStsNullPtrErr;
    if (any(src, dst, [](int length) { return length == 0; })) return zelStsNoOperation;
    if (any(src, dst, [](int length) { return length < 0; })) return zelStsSizeErr;
    const int known[] = {0, zelInterNearest, zelInterLinear, zelInterCubicBC, zelInterSuper, zelInterLanczos};
    if (std::find(std::begin(known), std::end(known), interpolation) == std::end(known))
        return zelStsInterpolationErr;
    if (!interpolation ||
        (antialiasing && (interpolation == zelInterNearest || interpolation == zelInterSuper)))
        return zelStsNotSupportedModeErr;
    if (const ZelStatus wrong = check_sizes(src, dst, interpolation)) return wrong;

    const int64_t w = dst.width, h = dst.height, positions = round_up_32(w) + round_up_32(h);
    int64_t spec = 4 * positions + record, init = 0;
    const auto with_taps = [&](int taps, int more) {
        return 4 * (round_up_32(taps * w + more) + round_up_32(taps * h + more));
    };
    if (interpolation == zelInterLinear) spec += 4 * positions;
    if (interpolation == zelInterCubicBC) spec += with_taps(4, 96), init = 4 * positions;
    if (interpolation == zelInterLanczos) spec += with_taps(6, 160), init = 4 * positions;
    if (interpolation == zelInterSuper) {
        const int64_t x = super_table_length(src.width, dst.width),
                      y = super_table_length(src.height, dst.height);
        spec = 4 * (round_up_32(x) + x + y + round_up_32(y)) + record;
    }
    if (antialiasing) {   // sized, but no specification is made that way
        const int k = interpolation == zelInterLinear ? 2 : interpolation == zelInterCubicBC ? 4 : 6;
        const auto taps = [k](double ratio) -> int64_t {
            return ratio > 1 ? 2 * int64_t(std::ceil(k * ratio)) : k;
        };
        const double across = double(src.width) / dst.width, down = double(src.height) / dst.height;
        spec = 4 * positions + round_up_32(4 * w * taps(across)) + round_up_32(4 * h * taps(down)) + record;
        if (interpolation == zelInterLinear && across <= 1 && zelDispatchLevel >= zelCpuLevelSsse3)
            spec += round_up_32(4 * w);
        init = 8 * positions;
    }
    if (std::max(spec, init) + alignment > INT32_MAX) return zelStsSizeErr;
    *spec_size = static_cast<int>(spec + alignment);
    *init_size = static_cast<int>(init + alignment);
    return zelStsNoErr;
}

template <class T> T* table(ZelResizeSpec* spec, int32_t offset) {
    return reinterpret_cast<T*>(reinterpret_cast<char*>(spec) + offset);
}

// Lays out the record and the tables of positions, rows first; weights follow.
ZelResizeSpec* start(ZelResizeSpec* memory, ZelSize src, ZelSize dst, int interpolation, int sample_size,
                     int half_taps) {
    ZelResizeSpec* const spec = aligned(memory);
    const int32_t rows = sizeof *spec, columns = rows + 4 * dst.height, weights = columns + 4 * dst.width;
    *spec = {ZelResizeSpec::valid,
             interpolation,
             sample_size,
             ZelResizeForm::none,
             half_taps,
             {src.width, dst.width, columns, weights + 4 * dst.height},
             {src.height, dst.height, rows, weights}};
    return spec;
}

ZelStatus check_init(ZelSize src, ZelSize dst, const void* spec, int interpolation) {
    if (!spec) return zelStsNullPtrErr;
    if (any(src, dst, [](int length) { return length == 0; })) return zelStsNoOperation;
    return check_sizes(src, dst, interpolation);
}

ZelStatus nearest_init(ZelSize src, ZelSize dst, ZelResizeSpec* memory, int sample_size) {
    if (const ZelStatus wrong = check_init(src, dst, memory, zelInterNearest)) return wrong;
    ZelResizeSpec* const spec = start(memory, src, dst, zelInterNearest, sample_size, 0);
    for (const ZelResizeAxis& axis : {spec->y, spec->x}) {
        const double ratio = static_cast<double>(axis.src_length) / axis.dst_length;
        int32_t* const index = table<int32_t>(spec, axis.index);
        for (int i = 0; i < axis.dst_length; ++i) index[i] = static_cast<int32_t>((i + 0.5) * ratio - 1e-10);
    }
    return zelStsNoErr;
}

ZelStatus linear_init(ZelSize src, ZelSize dst, ZelResizeSpec* memory, int sample_size) {
    if (const ZelStatus wrong = check_init(src, dst, memory, zelInterLinear)) return wrong;
    ZelResizeSpec* const spec = start(memory, src, dst, zelInterLinear, sample_size, 1);
    const bool fixed = sample_size == 1 && zelDispatchLevel >= zelCpuLevelSsse3;
    spec->form = fixed ? ZelResizeForm::fixed : ZelResizeForm::fractions;
    for (const ZelResizeAxis& axis : {spec->y, spec->x}) {
        const int common = std::gcd(axis.src_length, axis.dst_length);
        const double ratio = static_cast<double>(axis.src_length / common) / (axis.dst_length / common);
        for (int i = 0; i < axis.dst_length; ++i) {
            const double position = (i + 0.5) * ratio - 0.5, first = std::floor(position),
                         second = position - first;
            table<int32_t>(spec, axis.index)[i] = static_cast<int32_t>(first);
            const uint32_t share = static_cast<uint32_t>(second * 16384 + 1e-7);
            if (fixed)
                table<uint32_t>(spec, axis.weights)[i] = (16384 - share) | share << 16;
            else
                table<float>(spec, axis.weights)[i] = static_cast<float>(second);
        }
    }
    return zelStsNoErr;
}
}

ZelStatus zelImgResizeGetSize_8u(ZelSize src, ZelSize dst, int interpolation, int antialiasing, int* spec,
                                 int* init) {
    return get_size(src, dst, interpolation, antialiasing, spec, init);
}
ZelStatus zelImgResizeGetSize_16u(ZelSize src, ZelSize dst, int interpolation, int antialiasing, int* spec,
                                  int* init) {
    return get_size(src, dst, interpolation, antialiasing, spec, init);
}
ZelStatus zelImgResizeNearestInit_8u(ZelSize src, ZelSize dst, ZelResizeSpec* spec) {
    return nearest_init(src, dst, spec, 1);
}
ZelStatus zelImgResizeNearestInit_16u(ZelSize src, ZelSize dst, ZelResizeSpec* spec) {
    return nearest_init(src, dst, spec, 2);
}
ZelStatus zelImgResizeLinearInit_8u(ZelSize src, ZelSize dst, ZelResizeSpec* spec) {
    return linear_init(src, dst, spec, 1);
}
ZelStatus zelImgResizeLinearInit_16u(ZelSize src, ZelSize dst, ZelResizeSpec* spec) {
    return linear_init(src, dst, spec, 2);
}

ZelStatus zelImgResizeGetBufferSize(const ZelResizeSpec* memory, ZelSize tile, int channels,
                                    int* buffer_size) {
    if (!memory || !buffer_size) return zelStsNullPtrErr;
    if (!tile.width || !tile.height) return zelStsNoOperation;
    const ZelResizeSpec& spec = *aligned(memory);
    if (spec.tag != ZelResizeSpec::valid) return zelStsContextMatchErr;
    if (channels != 1 && channels != 3 && channels != 4) return zelStsNumChannelsErr;
    if (tile.width < 0 || tile.height < 0) return zelStsSizeErr;

    const int64_t w = std::min(tile.width, spec.x.dst_length), h = std::min(tile.height, spec.y.dst_length);
    int64_t size =
        round_up_32(4 * h) + round_up_32(4 * w) + 2 * spec.half_taps * round_up_32(4 * channels * w);
    if (spec.interpolation == zelInterSuper) {
        const int common_y = std::gcd(spec.y.src_length, spec.y.dst_length);
        const int64_t period = spec.y.dst_length / common_y,
                      table = super_table_length(spec.y.src_length, spec.y.dst_length);
        const int64_t columns =
            std::min<int64_t>(spec.x.src_length, w * spec.x.src_length / spec.x.dst_length + 3);
        size = 4 * channels * period * round_up_32(columns) + 4 * period + 4 * table + 32;
    }
    if (size + alignment > INT32_MAX) return zelStsSizeErr;
    *buffer_size = static_cast<int>(size + alignment);
    return tile.width > spec.x.dst_length || tile.height > spec.y.dst_length ? zelStsSizeWrn : zelStsNoErr;
}
