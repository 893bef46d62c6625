#include <string.h>

#include <algorithm>
#include <limits>

#include "zel/image/threshold_stats/operations.h"

using zel::byte_offset;

struct ZelHistogramSpec {
    uint32_t tag;
    ZelDataType type;
    int32_t channels, level_counts[4];

    // Levels follow this record, channel after channel: floats for zelDataType32f, else integers.
    template <class Level> Level* levels() { return reinterpret_cast<Level*>(this + 1); }
    template <class Level> const Level* levels() const { return reinterpret_cast<const Level*>(this + 1); }
};
static constexpr uint32_t complete = 0x74736968;   // "hist"

static bool is_integer(ZelDataType type) {
    return type == zelDataType8u || type == zelDataType16u || type == zelDataType16s;
}
static bool is_possible(int channels) { return channels == 1 || channels == 3 || channels == 4; }

ZelStatus zelImgHistogramGetSize(ZelDataType type, ZelSize roi, const int* level_counts, int channels, int,
                                 int* spec_size, int* buffer_size) {
    if (!level_counts || !spec_size || !buffer_size) return zelStsNullPtrErr;
    if (roi.width < 1 || roi.height < 1) return zelStsSizeErr;
    if (!is_possible(channels)) return zelStsNumChannelsErr;
    int64_t bytes = sizeof(ZelHistogramSpec);
    for (int c = 0; c < channels; ++c) {
        if (level_counts[c] < 2) return zelStsHistoNofLevelsErr;
        bytes += int64_t{4} * level_counts[c];
    }
    if (bytes > INT32_MAX) return zelStsSizeErr;
    *spec_size = static_cast<int>(bytes);
    const int values = !is_integer(type) ? 0 : type == zelDataType8u ? 256 : 65536;
    *buffer_size = channels * values * int{sizeof(uint32_t)};
    return is_integer(type) || type == zelDataType32f ? zelStsNoErr : zelStsDataTypeErr;
}

template <class Level> static void spread(double lower, double upper, int count, Level* levels) {
    levels[0] = static_cast<Level>(lower);
    for (int k = 1; k < count - 1; ++k)
        levels[k] = static_cast<Level>(lower + k * (upper - lower) / (count - 1));
    levels[count - 1] = static_cast<Level>(upper);
}

ZelStatus zelImgHistogramUniformInit(ZelDataType type, const float* lower, const float* upper,
                                     const int* level_counts, int channels, ZelHistogramSpec* spec) {
    if (!is_integer(type) && type != zelDataType32f) return zelStsDataTypeErr;
    if (!lower || !upper || !level_counts || !spec) return zelStsNullPtrErr;
    if (!is_possible(channels)) return zelStsNumChannelsErr;
    for (int c = 0; c < channels; ++c) {
        if (level_counts[c] < 2) return zelStsHistoNofLevelsErr;
        if (lower[c] >= upper[c]) return zelStsRangeErr;
        const bool fits = lower[c] >= -0x1p31f && upper[c] < 0x1p31f;   // a NaN doesn't
        if (is_integer(type) && !fits) return zelStsRangeErr;
    }

    *spec = {complete, type, channels, {}};
    ZelStatus status = zelStsNoErr;
    int64_t first = 0;
    for (int c = 0; c < channels; ++c) {
        const int count = spec->level_counts[c] = level_counts[c];
        if (is_integer(type)) {
            spread(lower[c], upper[c], count, spec->levels<int32_t>() + first);
            if (double{upper[c]} - lower[c] < count - 1) status = zelStsSizeWrn;
        } else {
            spread(lower[c], upper[c], count, spec->levels<float>() + first);
        }
        first += count;
    }
    return status;
}

ZelStatus zelImgHistogramGetLevels(const ZelHistogramSpec* spec, float* const* levels) {
    if (!spec || !levels) return zelStsNullPtrErr;
    if (spec->tag != complete) return zelStsBadArgErr;
    int64_t first = 0;
    for (int c = 0; c < spec->channels; ++c) {
        if (is_integer(spec->type))
            std::copy_n(spec->levels<int32_t>() + first, spec->level_counts[c], levels[c]);
        else
            std::copy_n(spec->levels<float>() + first, spec->level_counts[c], levels[c]);
        first += spec->level_counts[c];
    }
    return zelStsNoErr;
}

// In smooth pictures neighbours are equal, and a counter has to wait for its last increment: each value has
// four counters, for every fourth column.
void zel::count_bytes(const uint8_t* src, int64_t step, ZelSize roi, uint32_t* counters) {
    uint32_t counts[4][256] = {};
    for (int64_t y = 0; y < roi.height; ++y) {
        const uint8_t* const row = src + y * step;
        int x = 0;
        for (; x <= roi.width - 4; x += 4)
            for (int i = 0; i < 4; ++i) ++counts[i][row[x + i]];
        for (; x < roi.width; ++x) ++counts[0][row[x]];
    }
    for (int value = 0; value < 256; ++value)
        counters[value] = counts[0][value] + counts[1][value] + counts[2][value] + counts[3][value];
}
static void count(const uint8_t* src, int64_t step, ZelSize roi, uint32_t* counters) {
    zel::count_bytes(src, step, roi, counters);
}
template <class Sample> static void count(const Sample* src, int64_t step, ZelSize roi, uint32_t* counters) {
    memset(counters, 0, 65536 * sizeof *counters);
    for (int64_t y = 0; y < roi.height; ++y) {
        const Sample* const row = byte_offset(src, y * step);
        for (int x = 0; x < roi.width; ++x) ++counters[row[x] - std::numeric_limits<Sample>::min()];
    }
}

template <class Sample> static ZelStatus histogram(const Sample* src, int src_step, ZelSize roi, int* bins,
                                                   const ZelHistogramSpec* spec, uint8_t* buffer) {
    if (!src || !bins || !spec || !buffer) return zelStsNullPtrErr;
    if (roi.width < 1 || roi.height < 1) return zelStsSizeErr;
    if (src_step < int64_t{sizeof(Sample)} * roi.width) return zelStsStepErr;
    if (spec->tag != complete) return zelStsBadArgErr;
    // The buffer for 8 bits has too few counters for others.
    if (!is_integer(spec->type) || (spec->type == zelDataType8u && sizeof(Sample) > 1))
        return zelStsDataTypeErr;
    if (spec->level_counts[0] < 2) return zelStsHistoNofLevelsErr;

    uint32_t* const counters = reinterpret_cast<uint32_t*>(buffer);
    count(src, src_step, roi, counters);
    using Range = std::numeric_limits<Sample>;
    const auto counter_at = [&](int level) {
        return counters + (std::clamp<int64_t>(level, Range::min(), Range::max() + 1) - Range::min());
    };
    const int32_t* const levels = spec->levels<int32_t>();
    for (int k = 0; k < spec->level_counts[0] - 1; ++k) {
        uint32_t sum = 0;
        for (const uint32_t* at = counter_at(levels[k]); at < counter_at(levels[k + 1]); ++at) sum += *at;
        bins[k] = static_cast<int>(sum);
    }
    return zelStsNoErr;
}
ZelStatus zelImgHistogram_8u_c1(const uint8_t* src, int src_step, ZelSize roi, int* bins,
                                const ZelHistogramSpec* spec, uint8_t* buffer) {
    return histogram(src, src_step, roi, bins, spec, buffer);
}
ZelStatus zelImgHistogram_16u_c1(const uint16_t* src, int src_step, ZelSize roi, int* bins,
                                 const ZelHistogramSpec* spec, uint8_t* buffer) {
    return histogram(src, src_step, roi, bins, spec, buffer);
}
ZelStatus zelImgHistogram_16s_c1(const int16_t* src, int src_step, ZelSize roi, int* bins,
                                 const ZelHistogramSpec* spec, uint8_t* buffer) {
    return histogram(src, src_step, roi, bins, spec, buffer);
}
