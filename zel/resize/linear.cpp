#include "zel/resize/linear.h"

#include <string.h>

#include "zel/core/rows.h"
#include "zel/resize/sums.h"

namespace zel::ZEL_LEVEL {

void zelResizeAcrossFixed_8u(const uint8_t* src, const int32_t* index, const uint32_t* weights, int16_t* out,
                             int count) {
    constexpr int chunk = 256;
    for (; count > 0; index += chunk, weights += chunk, out += chunk, count -= chunk) {
        const int pixels = smaller(count, chunk);
        u8 pairs[2 * chunk]{};
#pragma GCC unroll 8   // Each step does so little that the loop itself takes time.
        for (int i = 0; i < pixels; ++i) memcpy(pairs + 2 * i, src + index[i], 2);
        int i = 0;
        if constexpr (has_vectors)
            for (; i + 2 * Vec<s32>::size <= pixels; i += 2 * Vec<s32>::size) {
                const auto mixed = [&](int from) {
                    const Vec<s16> shares(Integers(load(weights + from)));
                    return (pair_products(load_widened(pairs + 2 * from), shares) + 128) >> 8;
                };
                store_narrowed(out + i, mixed(i), mixed(i + Vec<s32>::size));
            }
        for (; i < pixels; ++i) {
            const u32 sum = pairs[2 * i] * (weights[i] & 0xFFFF) + pairs[2 * i + 1] * (weights[i] >> 16);
            out[i] = static_cast<s16>((sum + 128) >> 8);
        }
    }
}

void zelResizeDownFixed_8u(const int16_t* first, const int16_t* second, uint32_t weight, uint8_t* dst,
                           int count) {
    int i = 0;
    if constexpr (has_vectors) {
        const Vec<s16> shares(Integers(Vec<s32>(static_cast<s32>(weight))));
        const auto mixed = [&](int from) {
            const Wide<s16> pairs = interleaved(load(first + from), load(second + from));
            const auto one = [&](Vec<s16> pair) { return (pair_products(pair, shares) + 524288) >> 20; };
            return narrow<s16>(Wide<s32>{one(pairs.low), one(pairs.high)});
        };
        for (; i + Vec<u8>::size <= count; i += Vec<u8>::size)
            store_narrowed(dst + i, mixed(i), mixed(i + Vec<s16>::size));
    }
    for (; i < count; ++i)
        dst[i] = static_cast<u8>((first[i] * (weight & 0xFFFF) + second[i] * (weight >> 16) + 524288) >> 20);
}

// a + (b - a) * part, as exactly as the level calculates
static Number between(f32 a, f32 b, f32 part) {
    if constexpr (level == zelCpuLevelPortable)
        return a + (f64{b} - a) * part;
    else if constexpr (level == zelCpuLevelAvx2)
        return __builtin_fmaf(b - a, part, a);
    else
        return a + (b - a) * part;
}

template <class Sample>
static void across(const Sample* src, const s32* index, const f32* weights, f32* out, int count) {
    constexpr int chunk = 256;
    struct Pair {
        Sample first, second;
    } pairs[chunk];
    for (; count > 0; index += chunk, weights += chunk, out += chunk, count -= chunk) {
        const int pixels = smaller(count, chunk);
#pragma GCC unroll 8
        for (int i = 0; i < pixels; ++i) memcpy(&pairs[i], src + index[i], sizeof(Pair));
        for (int i = 0; i < pixels; ++i)
            out[i] = static_cast<f32>(between(pairs[i].first, pairs[i].second, weights[i]));
    }
}

template <class Sample>
static void down(const f32* first, const f32* second, f32 weight, Sample* dst, int count) {
    const ToSample<Sample, Number> to_sample;
    for (int i = 0; i < count; ++i) dst[i] = to_sample(between(first[i], second[i], weight));
}

void zelResizeAcross_8u(const uint8_t* src, const int32_t* index, const float* weights, float* out,
                        int count) {
    across(src, index, weights, out, count);
}
void zelResizeAcross_16u(const uint16_t* src, const int32_t* index, const float* weights, float* out,
                         int count) {
    across(src, index, weights, out, count);
}
void zelResizeDown_8u(const float* first, const float* second, float weight, uint8_t* dst, int count) {
    down(first, second, weight, dst, count);
}
void zelResizeDown_16u(const float* first, const float* second, float weight, uint16_t* dst, int count) {
    down(first, second, weight, dst, count);
}
}
