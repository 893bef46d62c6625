#include "zel/resize/specification.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>

#include "zel/resize/weights.h"

namespace {
constexpr int64_t alignment = 64, record = 180;

int64_t round_up_32(int64_t x) { return (x + 31) & ~int64_t{31}; }

// How many source samples a destination sample of super-sampling covers at most
int covered(const ZelResizeAxis& axis) {
    return axis.src_period / axis.dst_period + std::min(axis.src_period % axis.dst_period, 2);
}

ZelResizeAxis make_axis(int src, int dst) {
    const int common = std::gcd(src, dst);
    return {src, dst, src / common, dst / common, 0, 0, 0};
}

int64_t super_table_length(int src, int dst) {
    const ZelResizeAxis axis = make_axis(src, dst);
    return int64_t{axis.dst_period} * covered(axis);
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
    if (antialiasing) {   // has a size, though no specification is made with it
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

// Lays out the record and its tables: positions of rows and columns, then their weights.
ZelResizeSpec* start(ZelResizeSpec* memory, ZelSize src, ZelSize dst, int interpolation, ZelResizeForm form,
                     int taps) {
    ZelResizeSpec* const spec = aligned<ZelResizeSpec>(memory);
    *spec = {ZelResizeSpec::valid,
             interpolation,
             form,
             make_axis(src.width, dst.width),
             make_axis(src.height, dst.height),
             0};
    int32_t end = sizeof *spec;
    const auto length = [&](ZelResizeAxis& axis) {
        axis.taps = form == ZelResizeForm::period ? covered(axis) : taps;
        return form == ZelResizeForm::period ? axis.dst_period * axis.taps : axis.dst_length;
    };
    for (ZelResizeAxis* axis : {&spec->y, &spec->x}) axis->index = end, end += 4 * length(*axis);
    const int weights = form == ZelResizeForm::none ? 0 : form == ZelResizeForm::taps ? taps : 1;
    for (ZelResizeAxis* axis : {&spec->y, &spec->x}) axis->weights = end, end += 4 * weights * length(*axis);
    return spec;
}

ZelStatus check_init(ZelSize src, ZelSize dst, bool pointers, int interpolation) {
    if (!pointers) return zelStsNullPtrErr;
    if (any(src, dst, [](int length) { return length == 0; })) return zelStsNoOperation;
    return check_sizes(src, dst, interpolation);
}

ZelStatus nearest_init(ZelSize src, ZelSize dst, ZelResizeSpec* memory) {
    if (const ZelStatus wrong = check_init(src, dst, memory, zelInterNearest)) return wrong;
    ZelResizeSpec* const spec = start(memory, src, dst, zelInterNearest, ZelResizeForm::none, 0);
    for (const ZelResizeAxis& axis : {spec->y, spec->x}) {
        const double ratio = static_cast<double>(axis.src_length) / axis.dst_length;
        int32_t* const index = table<int32_t>(spec, axis.index);
        for (int i = 0; i < axis.dst_length; ++i) index[i] = static_cast<int32_t>((i + 0.5) * ratio - 1e-10);
    }
    return zelStsNoErr;
}

// Finds each destination sample in the source: the last sample before it, and how far behind that it lies.
template <class Weigh> void place(ZelResizeSpec* spec, const Weigh& weigh) {
    for (const ZelResizeAxis& axis : {spec->y, spec->x}) {
        const double ratio = static_cast<double>(axis.src_period) / axis.dst_period;
        for (int i = 0; i < axis.dst_length; ++i) {
            const double position = (i + 0.5) * ratio - 0.5, first = std::floor(position);
            table<int32_t>(spec, axis.index)[i] = static_cast<int32_t>(first);
            weigh(axis, i, position - first);
        }
    }
}

ZelStatus linear_init(ZelSize src, ZelSize dst, ZelResizeSpec* memory, int sample_size) {
    if (const ZelStatus wrong = check_init(src, dst, memory, zelInterLinear)) return wrong;
    const bool fixed = sample_size == 1 && zelDispatchLevel >= zelCpuLevelSsse3;
    ZelResizeSpec* const spec =
        start(memory, src, dst, zelInterLinear, fixed ? ZelResizeForm::fixed : ZelResizeForm::fractions, 2);
    spec->sample_size = sample_size;
    place(spec, [&](const ZelResizeAxis& axis, int i, double second) {
        const uint32_t share = static_cast<uint32_t>(second * 16384 + 1e-7);
        if (fixed)
            table<uint32_t>(spec, axis.weights)[i] = (16384 - share) | share << 16;
        else
            table<float>(spec, axis.weights)[i] = static_cast<float>(second);
    });
    return zelStsNoErr;
}

// `weigh` writes the weights of the samples around a position.
template <class Weigh> ZelStatus taps_init(ZelSize src, ZelSize dst, ZelResizeSpec* memory, int interpolation,
                                           int taps, const Weigh& weigh) {
    ZelResizeSpec* const spec = start(memory, src, dst, interpolation, ZelResizeForm::taps, taps);
    place(spec, [&](const ZelResizeAxis& axis, int i, double share) {
        float weights[6];
        weigh(static_cast<float>(share), weights);
        for (int k = 0; k < taps; ++k)
            table<float>(spec, axis.weights)[int64_t{k} * axis.dst_length + i] = weights[k];
    });
    return zelStsNoErr;
}

ZelStatus cubic_init(ZelSize src, ZelSize dst, float b, float c, ZelResizeSpec* memory, const uint8_t* init) {
    if (const ZelStatus wrong = check_init(src, dst, memory && init, zelInterCubicBC)) return wrong;
    return taps_init(src, dst, memory, zelInterCubicBC, 4,
                     [&](float share, float* weights) { zelResizeCubicWeights(b, c, share, weights); });
}

ZelStatus lanczos_init(ZelSize src, ZelSize dst, int lobes, ZelResizeSpec* memory, const uint8_t* init) {
    // The smallest source depends on the lobes.
    if (const ZelStatus wrong = check_init(src, dst, memory && init, zelInterNearest)) return wrong;
    if (lobes != 2 && lobes != 3) return zelStsNotSupportedModeErr;
    if (std::min(src.width, src.height) < 2 * lobes) return zelStsSizeErr;
    return taps_init(src, dst, memory, zelInterLanczos, 2 * lobes,
                     [&](float share, float* weights) { zelResizeLanczosWeights(lobes, share, weights); });
}

ZelStatus super_init(ZelSize src, ZelSize dst, ZelResizeSpec* memory) {
    if (const ZelStatus wrong = check_init(src, dst, memory, zelInterSuper)) return wrong;
    ZelResizeSpec* const spec = start(memory, src, dst, zelInterSuper, ZelResizeForm::period, 0);
    for (const ZelResizeAxis& axis : {spec->y, spec->x})
        zelResizeCoverage(axis.src_period, axis.dst_period, axis.taps, table<int32_t>(spec, axis.index),
                          table<float>(spec, axis.weights));
    return zelStsNoErr;
}
}

int ZelResizeSpec::source_of(const ZelResizeAxis& axis, int offset) const {
    if (interpolation == zelInterSuper)
        return axis.period_of(offset) + index(axis)[int64_t{offset % axis.dst_period} * axis.taps];
    const double src = axis.src_length, dst = axis.dst_length;
    return static_cast<int>(interpolation == zelInterNearest ? std::floor(offset * src / dst)
                                                             : std::floor(offset * (src / dst)));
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
    return nearest_init(src, dst, spec);
}
ZelStatus zelImgResizeNearestInit_16u(ZelSize src, ZelSize dst, ZelResizeSpec* spec) {
    return nearest_init(src, dst, spec);
}
ZelStatus zelImgResizeLinearInit_8u(ZelSize src, ZelSize dst, ZelResizeSpec* spec) {
    return linear_init(src, dst, spec, 1);
}
ZelStatus zelImgResizeLinearInit_16u(ZelSize src, ZelSize dst, ZelResizeSpec* spec) {
    return linear_init(src, dst, spec, 2);
}
ZelStatus zelImgResizeCubicInit_8u(ZelSize src, ZelSize dst, float b, float c, ZelResizeSpec* spec,
                                   uint8_t* init_buffer) {
    return cubic_init(src, dst, b, c, spec, init_buffer);
}
ZelStatus zelImgResizeCubicInit_16u(ZelSize src, ZelSize dst, float b, float c, ZelResizeSpec* spec,
                                    uint8_t* init_buffer) {
    return cubic_init(src, dst, b, c, spec, init_buffer);
}
ZelStatus zelImgResizeLanczosInit_8u(ZelSize src, ZelSize dst, int lobes, ZelResizeSpec* spec,
                                     uint8_t* init_buffer) {
    return lanczos_init(src, dst, lobes, spec, init_buffer);
}
ZelStatus zelImgResizeLanczosInit_16u(ZelSize src, ZelSize dst, int lobes, ZelResizeSpec* spec,
                                      uint8_t* init_buffer) {
    return lanczos_init(src, dst, lobes, spec, init_buffer);
}
ZelStatus zelImgResizeSuperInit_8u(ZelSize src, ZelSize dst, ZelResizeSpec* spec) {
    return super_init(src, dst, spec);
}
ZelStatus zelImgResizeSuperInit_16u(ZelSize src, ZelSize dst, ZelResizeSpec* spec) {
    return super_init(src, dst, spec);
}

ZelStatus zelImgResizeGetBufferSize(const ZelResizeSpec* memory, ZelSize tile, int channels,
                                    int* buffer_size) {
    if (!memory || !buffer_size) return zelStsNullPtrErr;
    if (!tile.width || !tile.height) return zelStsNoOperation;
    const ZelResizeSpec& spec = *aligned<ZelResizeSpec>(memory);
    if (spec.tag != ZelResizeSpec::valid) return zelStsContextMatchErr;
    if (channels != 1 && channels != 3 && channels != 4) return zelStsNumChannelsErr;
    if (tile.width < 0 || tile.height < 0) return zelStsSizeErr;

    const int64_t w = std::min(tile.width, spec.x.dst_length), h = std::min(tile.height, spec.y.dst_length);
    int64_t size = round_up_32(4 * h) + round_up_32(4 * w) + spec.y.taps * round_up_32(4 * channels * w);
    if (spec.interpolation == zelInterSuper) {
        const int64_t period = spec.y.dst_period, table = period * spec.y.taps;
        const int64_t columns =
            std::min<int64_t>(spec.x.src_length, w * spec.x.src_length / spec.x.dst_length + 3);
        size = 4 * channels * period * round_up_32(columns) + 4 * period + 4 * table + 32;
    }
    if (size + alignment > INT32_MAX) return zelStsSizeErr;
    *buffer_size = static_cast<int>(size + alignment);
    return tile.width > spec.x.dst_length || tile.height > spec.y.dst_length ? zelStsSizeWrn : zelStsNoErr;
}
