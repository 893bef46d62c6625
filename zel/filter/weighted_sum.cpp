#include "zel/filter/weighted_sum.h"

#include "zel/core/rounding.h"
#include "zel/core/rows.h"

namespace zel::ZEL_LEVEL {

static void add_products(Wide<s32>& sums, Vec<s16> a, Vec<s16> b, Vec<s16> taps) {
    const Wide<s16> pairs = interleaved(a, b);
    sums.low = sums.low + pair_products(pairs.low, taps);
    sums.high = sums.high + pair_products(pairs.high, taps);
}
static Vec<s16> scaled(Wide<s32> sums, Vec<f32> factor) {
    return narrow<s16>(
        Wide<s32>{rounded(to_float(sums.low) * factor), rounded(to_float(sums.high) * factor)});
}

// Gives as many neighbouring results as a vector holds.
static Vec<s16> results(const s16* src, const ZelTapPair* pairs, s64 count, f32 factor) {
    Wide<s32> sums{0, 0};
    for (const ZelTapPair* pair = pairs; pair < pairs + count; ++pair)
        add_products(sums, load(byte_offset(src, pair->first)), load(byte_offset(src, pair->second)),
                     Vec<s16>(Integers(Vec<s32>(pair->taps))));
    return scaled(sums, factor);
}
static Vec<u8> results(const u8* src, const ZelTapPair* pairs, s64 count, f32 factor) {
    Wide<s32> low{0, 0}, high{0, 0};
    for (const ZelTapPair* pair = pairs; pair < pairs + count; ++pair) {
        const Wide<s16> a = widen<s16>(load(src + pair->first)), b = widen<s16>(load(src + pair->second));
        const Vec<s16> taps(Integers(Vec<s32>(pair->taps)));
        add_products(low, a.low, b.low, taps);
        add_products(high, a.high, b.high, taps);
    }
    return narrow<u8>(Wide<s16>{scaled(low, factor), scaled(high, factor)});
}

template <class Sample> static void weighted_sums(const Sample* src, Sample* dst, s64 width,
                                                  const ZelTapPair* pairs, s64 count, f32 factor) {
    constexpr int size = Vec<Sample>::size;
    if (has_vectors && width >= size) {
        for (s64 x = 0; x < width; x += size) {
            x = smaller(x, width - size);   // the last ones may be calculated twice
            store(dst + x, results(src + x, pairs, count, factor));
        }
        return;
    }
    for (s64 x = 0; x < width; ++x) {
        s32 sum = 0;
        for (const ZelTapPair* pair = pairs; pair < pairs + count; ++pair)
            sum += *byte_offset(src + x, pair->first) * static_cast<s16>(pair->taps) +
                   *byte_offset(src + x, pair->second) * (pair->taps >> 16);
        dst[x] = saturated<Sample>(NearestEven()(static_cast<f32>(sum) * factor));
    }
}

void zelFilterWeightedSum_8u(const uint8_t* src, int64_t src_step, uint8_t* dst, int64_t dst_step,
                             ZelSize roi, ZelTapPairs window) {
    for_each_row(weighted_sums<u8>, {src, src_step}, {dst, dst_step}, roi, window.pairs, window.count,
                 window.factor);
}
void zelFilterWeightedSum_16s(const int16_t* src, int64_t src_step, int16_t* dst, int64_t dst_step,
                              ZelSize roi, ZelTapPairs window) {
    for_each_row(weighted_sums<s16>, {src, src_step}, {dst, dst_step}, roi, window.pairs, window.count,
                 window.factor);
}
}
