#include "zel/resize/area.h"

#include "zel/resize/sums.h"

namespace zel::ZEL_LEVEL {

template <class Sample> static void add_row(const Sample* src, f32 weight, bool anew, f32* sums, int count) {
#pragma GCC ivdep
    for (int i = 0; i < count; ++i)
        sums[i] = static_cast<f32>(fused({static_cast<Number>(src[i]), weight}, anew ? 0 : sums[i]));
}

// This sum serves any ratio.
template <class Terms> static Number scaled_sum(const Terms& p, int taps, bool rows_too, f32 factor) {
    if constexpr (level == zelCpuLevelPortable) {
        Number sum = 0;
        for (int k = 0; k < taps; ++k) sum += p(k);
        return Number{static_cast<f32>(sum)} * factor;
    }
    if (level == zelCpuLevelAvx2 && rows_too) {
        if (taps == 2) return fused(p(0), p(1)) * factor;
        if (taps == 3) return fused({factor, fused(p(1), p(2))}, Term{p(0).value, factor * p(0).weight});
        if (taps == 4) return fused(p(3), fused(p(2), fused(p(0), p(1)))) * factor;
    }
    if (level >= zelCpuLevelSsse3 && rows_too && taps == 4)
        return (level == zelCpuLevelAvx ? in_pairs<4>(p) : in_order<4>(p)) * factor;
    Number even = 0, odd = 0;
    for (int k = 0; k + 1 < taps; k += 2) even += p(k), odd += p(k + 1);
    const Number sum = even + odd;
    return (taps & 1 ? sum + p(taps - 1) : sum) * factor;
}

template <class Sample> static void any_ratio(const f32* sums, ZelResizePeriod period, int phase, f32 factor,
                                              Sample* dst, int count) {
    const ToSample<Sample, Number> to_sample;
    for (int i = 0; i < count; ++i) {
        const s64 first = s64{phase} * period.taps;
        const auto p = [&](int k) { return Term{sums[period.index[first + k]], period.weights[first + k]}; };
        dst[i] = to_sample(scaled_sum(p, period.taps, period.rows_too, factor));
        if (++phase == period.dst) phase = 0, sums += period.src;
    }
}

// Common ratios, pixel by pixel of a period
constexpr f32 third = 0.3333333f, two_thirds = 0.6666666f;
static constexpr f32 part(int k, int n) {
    return k == n ? 1 : n == 3 ? static_cast<f32>(k) * third : static_cast<f32>(k) / static_cast<f32>(n);
}

template <int src, int dst, class Sample> static Number pixel(int i, const f32* a) {
    constexpr bool fused_8u = level == zelCpuLevelAvx2 && sizeof(Sample) == 1;
    if constexpr (src == dst) {
        return a[0];
    } else if constexpr (src == dst + 1) {   // two neighbours each
        return fused({a[i], part(dst - i, dst)}, a[i + 1] * part(i + 1, dst));
    } else if constexpr (src == 3 && dst == 1) {
        return (a[0] + a[1]) + a[2];
    } else if constexpr (src == 4 && dst == 1) {
        return (a[0] + a[1]) + (a[2] + a[3]);
    } else if constexpr (src == 8 && dst == 1) {
        return ((a[0] + a[2]) + (a[4] + a[6])) + ((a[1] + a[3]) + (a[5] + a[7]));
    } else if constexpr (src == 5 && dst == 2) {
        return i == 0 ? (a[0] + a[1]) + 0.5f * a[2] : (a[3] + a[4]) + 0.5f * a[2];
    } else if constexpr (src == 7 && dst == 2) {
        return i == 0 ? (a[0] + a[1]) + (a[2] + 0.5f * a[3]) : (a[4] + a[5]) + (a[6] + 0.5f * a[3]);
    } else if constexpr (src == 5 && dst == 3) {
        if (i == 0) return fused_8u ? a[0] + two_thirds * a[1] : fused({a[1], two_thirds}, a[0]);
        if (i == 1 && fused_8u) return fused({a[1] + a[3], third}, a[2]);
        if (i == 1) return fused({a[3], third}, fused({a[1], third}, a[2]));
        return fused({a[3], two_thirds}, a[4]);
    } else if constexpr (src == 7 && dst == 3) {
        if (i == 0) return fused({a[2], third}, a[0] + a[1]);
        if (i == 1) return fused({a[4], two_thirds}, fused({a[2], two_thirds}, a[3]));
        return fused({a[4], third}, a[5]) + a[6];
    } else if constexpr (src == 8 && dst == 3) {
        if constexpr (level == zelCpuLevelAvx2) {
            if (i == 0) return fused({a[2], two_thirds}, a[0]) + a[1];
            if (i == 1) return fused({a[5], third}, a[3]) + fused({a[2], third}, a[4]);
            return fused({a[5], two_thirds}, a[6]) + a[7];
        }
        if (i == 0) return (a[0] + a[1]) + two_thirds * a[2];
        if (i == 1) return (a[3] + a[4]) + (third * a[5] + third * a[2]);
        return (a[6] + a[7]) + two_thirds * a[5];
    } else if constexpr (src == 9 && dst == 4) {
        if (i == 0) return (a[0] + a[1]) + 0.25f * a[2];
        if (i == 1) return fused({a[2], 0.75f}, a[3]) + 0.5f * a[4];
        if (i == 2) return fused({a[6], 0.75f}, 0.5f * a[4] + a[5]);
        return (0.25f * a[6] + a[7]) + a[8];
    } else {
        static_assert(src == 10 && dst == 7);
        const auto share = [](int k) { return part(k, 7); };
        if (i == 0) return fused({a[1], share(3)}, a[0]);
        if (i == 1) return fused({a[2], share(6)}, share(4) * a[1]);
        if (i == 2) return fused({a[2], share(1)}, share(2) * a[4]) + a[3];
        if (i == 3) return fused({a[5], share(5)}, share(5) * a[4]);
        if (i == 4) return fused({a[5], share(2)}, share(1) * a[7]) + a[6];
        if (i == 5) return fused({a[8], share(4)}, share(6) * a[7]);
        return share(3) * a[8] + a[9];
    }
}

template <int src, int dst, class Sample>
static void by_periods(const f32* sums, int phase, f32 factor, Sample* out, int count) {
    const ToSample<Sample, Number> to_sample;
    const auto make = [factor, to_sample](int i, const f32* a) {
        if constexpr (src == 4 && dst == 3 && sizeof(Sample) == 1 && level >= zelCpuLevelAvx)
            return to_sample(i == 0   ? fused({a[1], third}, a[0]) * factor
                             : i == 1 ? (a[1] + a[2]) * (factor * two_thirds)
                                      : fused({a[2], third}, a[3]) * factor);
        return to_sample(pixel<src, dst, Sample>(i, a) * factor);
    };
    if (phase > 0) {
        for (; phase < dst && count > 0; ++phase, --count) *out++ = make(phase, sums);
        sums += src;
    }
    const int periods = count / dst;
#pragma GCC ivdep
    for (int period = 0; period < periods; ++period)
#pragma GCC unroll 8
        for (int i = 0; i < dst; ++i) out[s64{period} * dst + i] = make(i, sums + s64{period} * src);
    for (int i = 0; i < count % dst; ++i) out[s64{periods} * dst + i] = make(i, sums + s64{periods} * src);
}

template <int src, int dst> struct Ratio {};

template <class Sample> static void average(const f32* sums, const ZelResizePeriod& period, int phase,
                                            f32 factor, Sample* to, int count) {
    // Whether the ratio is one of these
    const auto done_by = [&]<int... src, int... dst>(Ratio<src, dst>...) {
        return ((period.src == src && period.dst == dst &&
                 (by_periods<src, dst>(sums, phase, factor, to, count), true)) ||
                ...);
    };
    // Where all rows stay, sums are added in another order. That makes no difference to those of halves,
    // quarters and eighths, which are exact.
    if constexpr (level >= zelCpuLevelSsse3)
        if ((period.rows_too || !(period.dst & (period.dst - 1))) &&
            done_by(Ratio<1, 1>(), Ratio<2, 1>(), Ratio<3, 1>(), Ratio<4, 1>(), Ratio<8, 1>(), Ratio<3, 2>(),
                    Ratio<5, 2>(), Ratio<7, 2>(), Ratio<4, 3>(), Ratio<5, 3>(), Ratio<7, 3>(), Ratio<8, 3>(),
                    Ratio<5, 4>(), Ratio<9, 4>(), Ratio<6, 5>(), Ratio<10, 7>(), Ratio<9, 8>()))
            return;
    any_ratio(sums, period, phase, factor, to, count);
}

void zelResizeAddRow_8u(const uint8_t* src, float weight, bool anew, float* sums, int count) {
    add_row(src, weight, anew, sums, count);
}
void zelResizeAddRow_16u(const uint16_t* src, float weight, bool anew, float* sums, int count) {
    add_row(src, weight, anew, sums, count);
}
void zelResizeAverage_8u(const float* sums, const ZelResizePeriod& period, int phase, float factor,
                         uint8_t* dst, int count) {
    average(sums, period, phase, factor, dst, count);
}
void zelResizeAverage_16u(const float* sums, const ZelResizePeriod& period, int phase, float factor,
                          uint16_t* dst, int count) {
    average(sums, period, phase, factor, dst, count);
}
}
