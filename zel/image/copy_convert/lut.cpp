#include <algorithm>
#include <cmath>
#include <memory>
#include <new>
#include <numeric>

#include "zel/core/cpu.h"
#include "zel/image/copy_convert/look_up.h"
#include "zel/image/copy_convert/operations.h"

using zel::byte_offset;

template <class Sample> constexpr int range = 1 << 8 * sizeof(Sample);

template <class Sample, class Value> static Sample saturated(Value value) {
    return static_cast<Sample>(std::clamp<Value>(value, 0, range<Sample> - 1));
}

// Fills a table: `fill` writes the entries from `first` to `end` of interval k. Of intervals that overlap,
// the later one counts.
template <class Sample, class Fill>
static void fill_table(Sample* table, const int32_t* levels, int level_count, const Fill& fill) {
    const auto entry = [&](int k) { return std::clamp(levels[k], 0, range<Sample>); };
    std::iota(table, table + range<Sample>, 0);
    for (int k = 0; k + 1 < level_count; ++k)
        if (entry(k) < entry(k + 1)) fill(k, entry(k), entry(k + 1));
    const int last = entry(level_count - 1);
    std::iota(table + last, table + range<Sample>, last);
}

template <class Sample>
static void fill_steps(Sample* table, const int32_t* values, const int32_t* levels, int level_count) {
    fill_table(table, levels, level_count, [&](int k, int first, int end) {
        std::fill(table + first, table + end, saturated<Sample>(values[k]));
    });
}

static void fill_lines(uint8_t* table, const int32_t* values, const int32_t* levels, int level_count) {
    const bool fused = zelDispatchLevel == zelCpuLevelAvx2;
    const auto multiply_add = [=](double a, double b, double c) {
        return fused ? std::fma(a, b, c) : a * b + c;
    };
    fill_table(table, levels, level_count, [&](int k, int first, int end) {
        const double level = levels[k], value = values[k];
        const double slope = (values[k + 1] - value) / (levels[k + 1] - level);
        const double start = multiply_add(-level, slope, value + 0.5);
        for (int i = first; i < end; ++i) table[i] = saturated<uint8_t>(multiply_add(i, slope, start));
    });
}

// `table` is memory for one entry for each sample that there may be.
template <class Sample, class Fill> static ZelStatus look_up(const Sample* src, int src_step, Sample* dst,
                                                             int dst_step, ZelSize roi, const int32_t* values,
                                                             const int32_t* levels, int level_count,
                                                             const Fill& fill, Sample* table) {
    if (!src || !dst || !values || !levels) return zelStsNullPtrErr;
    if (roi.width < 1 || roi.height < 1) return zelStsSizeErr;
    if (src_step < 1 || dst_step < 1) return zelStsStepErr;
    if (level_count < 2) return zelStsLUTNofLevelsErr;
    if (!table) return zelStsMemAllocErr;
    fill(table, values, levels, level_count);
    for (int y = 0; y < roi.height; ++y) {
        const Sample* const from = byte_offset(src, int64_t{y} * src_step);
        Sample* const to = byte_offset(dst, int64_t{y} * dst_step);
        if constexpr (sizeof(Sample) == 1)
            zelLookUp_8u(table, from, to, roi.width);
        else
            for (int x = 0; x < roi.width; ++x) to[x] = table[from[x]];
    }
    return zelStsNoErr;
}

ZelStatus zelImgLut_8u_c1(const uint8_t* src, int src_step, uint8_t* dst, int dst_step, ZelSize roi,
                          const int32_t* values, const int32_t* levels, int level_count) {
    uint8_t table[range<uint8_t>];
    return look_up(src, src_step, dst, dst_step, roi, values, levels, level_count, fill_steps<uint8_t>,
                   table);
}

ZelStatus zelImgLutLinear_8u_c1(const uint8_t* src, int src_step, uint8_t* dst, int dst_step, ZelSize roi,
                                const int32_t* values, const int32_t* levels, int level_count) {
    uint8_t table[range<uint8_t>];
    return look_up(src, src_step, dst, dst_step, roi, values, levels, level_count, fill_lines, table);
}

ZelStatus zelImgLut_16u_c1(const uint16_t* src, int src_step, uint16_t* dst, int dst_step, ZelSize roi,
                           const int32_t* values, const int32_t* levels, int level_count) {
    const std::unique_ptr<uint16_t[]> table(new (std::nothrow) uint16_t[range<uint16_t>]);
    return look_up(src, src_step, dst, dst_step, roi, values, levels, level_count, fill_steps<uint16_t>,
                   table.get());
}
