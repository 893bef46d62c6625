#include "zel/resize/taps.h"

#include <string.h>

#include "zel/resize/sums.h"

namespace zel::ZEL_LEVEL {

// The order of a sum decides its last bit, and that now and then a pixel.
template <int taps, class Terms> static Number sum_across(const Terms& p) {
    if constexpr (level <= zelCpuLevelSse2)
        return in_order<taps>(p);
    else if constexpr (taps == 4 || level == zelCpuLevelAvx)
        return in_pairs<taps>(p);
    else if constexpr (level == zelCpuLevelAvx2)
        return fused(p(4), p(0) + p(2)) + fused(p(5), p(1) + p(3));
    else
        return ((p(0) + p(4)) + (p(1) + p(5))) + (p(2) + p(3));
}
template <int taps, class Terms> static Number sum_down(const Terms& p) {
    if constexpr (level <= zelCpuLevelSse2)
        return in_order<taps>(p);
    else if constexpr (level < zelCpuLevelAvx2)
        return in_pairs<taps>(p);
    else if constexpr (taps == 4)
        return fused(p(0), p(1)) + fused(p(2), p(3));
    else
        return fused(p(0), fused(p(2), p(4))) + fused(p(1), fused(p(3), p(5)));
}
template <int taps, class Terms> static Number sum_across_edge(const Terms& p) {
    if constexpr (taps == 4) {
        if constexpr (level == zelCpuLevelAvx2) return fused(p(3), p(1)) + fused(p(0), p(2));
        if constexpr (level == zelCpuLevelAvx) return in_pairs<4>(p);
        return ((p(0) + p(3)) + p(1)) + p(2);
    } else {
        if constexpr (level == zelCpuLevelAvx2)
            return fused(p(5), fused(p(1), p(2))) + fused(p(0), fused(p(4), p(3)));
        return ((((p(0) + p(5)) + p(1)) + p(4)) + p(2)) + p(3);
    }
}
template <int taps, class Terms> static Number sum_down_edge(const Terms& p) {
    if constexpr (level < zelCpuLevelAvx)
        return in_order<taps>(p);
    else if constexpr (taps == 4)
        return level == zelCpuLevelAvx ? in_pairs<4>(p) : fused(p(3), fused(p(2), fused(p(0), p(1))));
    else if constexpr (level == zelCpuLevelAvx)
        return (in_pairs<4>(p) + p(4)) + p(5);
    else
        return fused(p(5), fused(p(3), p(0))) + fused(p(4), fused(p(2), p(1)));
}

template <int taps, class Sample>
static void across(const Sample* src, ZelResizeColumns columns, f32* out, int count) {
    // Neighbours are fetched in words of 4 bytes, the last of which may overlap the one before it. The sums
    // are then a loop without indices, which vectors can take.
    constexpr int chunk = 256, in_word = 4 / sizeof(Sample), words = (taps + in_word - 1) / in_word;
    constexpr auto first_in = [](int word) { return smaller(word * in_word, taps - in_word); };
    u32 fetched[words][chunk];
    for (; count > 0; columns = columns.from(chunk), out += chunk, count -= chunk) {
        const int pixels = smaller(count, chunk);
#pragma GCC unroll 8   // Each step does so little that the loop itself takes time.
        for (int i = 0; i < pixels; ++i) {
            const Sample* const window = src + columns.index[i] - (taps / 2 - 1);
            for (int word = 0; word < words; ++word) memcpy(&fetched[word][i], window + first_in(word), 4);
        }
#pragma GCC ivdep
        for (int i = 0; i < pixels; ++i)
            out[i] = static_cast<f32>(sum_across<taps>([&](int k) {
                const int word = k / in_word, bits = 8 * sizeof(Sample);
                const s32 sample = fetched[word][i] >> bits * (k - first_in(word)) & highest<Sample>;
                return Term{static_cast<Number>(sample), columns.weights[k * columns.distance + i]};
            }));
    }
}

template <int taps, class Sample>
static void down(const f32* const* rows, const f32* row_weights, Sample* dst, int count) {
    const f32* row[taps];
    f32 weights[taps];
    for (int k = 0; k < taps; ++k) row[k] = rows[k], weights[k] = row_weights[k];
    const ToSample<Sample, Number> to_sample;
#pragma GCC ivdep
    for (int i = 0; i < count; ++i)
        dst[i] = to_sample(sum_down<taps>([&](int k) { return Term{row[k][i], weights[k]}; }));
}

template <int taps, class Sample> static void at_edge(const Sample* const* rows, const f32* weights,
                                                      ZelResizeColumns columns, ZelResizeEnds ends,
                                                      Sample* dst, int count) {
    const ToSample<Sample, Number> to_sample;
    for (int i = 0; i < count; ++i) {
        Number filtered[taps];
        for (int row = 0; row < taps; ++row)
            filtered[row] = sum_across_edge<taps>([&](int k) {
                const s64 column =
                    smaller(larger(s64{columns.index[i]} + k - (taps / 2 - 1), ends.first), ends.last);
                return Term{static_cast<Number>(rows[row][column]),
                            columns.weights[k * columns.distance + i]};
            });
        dst[i] = to_sample(sum_down_edge<taps>([&](int k) { return Term{filtered[k], weights[k]}; }));
    }
}

void zelResizeTapsAcross_8u(const uint8_t* src, ZelResizeColumns columns, float* out, int count) {
    (columns.taps == 4 ? across<4, u8> : across<6, u8>)(src, columns, out, count);
}
void zelResizeTapsAcross_16u(const uint16_t* src, ZelResizeColumns columns, float* out, int count) {
    (columns.taps == 4 ? across<4, u16> : across<6, u16>)(src, columns, out, count);
}
void zelResizeTapsDown_8u(const float* const* rows, const float* weights, int taps, uint8_t* dst, int count) {
    (taps == 4 ? down<4, u8> : down<6, u8>)(rows, weights, dst, count);
}
void zelResizeTapsDown_16u(const float* const* rows, const float* weights, int taps, uint16_t* dst,
                           int count) {
    (taps == 4 ? down<4, u16> : down<6, u16>)(rows, weights, dst, count);
}
void zelResizeTapsAtEdge_8u(const uint8_t* const* rows, const float* weights, ZelResizeColumns columns,
                            ZelResizeEnds ends, uint8_t* dst, int count) {
    (columns.taps == 4 ? at_edge<4, u8> : at_edge<6, u8>)(rows, weights, columns, ends, dst, count);
}
void zelResizeTapsAtEdge_16u(const uint16_t* const* rows, const float* weights, ZelResizeColumns columns,
                             ZelResizeEnds ends, uint16_t* dst, int count) {
    (columns.taps == 4 ? at_edge<4, u16> : at_edge<6, u16>)(rows, weights, columns, ends, dst, count);
}
}
