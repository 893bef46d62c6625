// The levels add in different orders and precisions, which shows in the last bits. An order is a number of
// partial sums, each of every n-th element, which are folded into fewer and fewer.
#include "zel/core/rows.h"
#include "zel/core/saturate.h"
#include "zel/vector/operations.h"

namespace zel::ZEL_LEVEL {

// Terms of a sum that are still to be added
namespace {
template <class Term> struct Terms {
    Term term;   // of an index
    int64_t next, end;

    int64_t left() const { return end - next; }
    template <class Sum> void add(int64_t count, Sum* sums, int lanes) {
        for (int64_t i = 0; i < count; ++i) sums[i % lanes] += term(next++);
    }
};
template <class Term> Terms(Term, int64_t, int64_t) -> Terms<Term>;   // clang 15 needs it
}

template <class Sum> static void fold(Sum* sums, int half) {
    for (int i = 0; i < half; ++i) sums[i] += sums[i + half];
}
template <class Sum> static Sum join(const Sum (&sums)[4]) {
    return (sums[0] + sums[2]) + (sums[1] + sums[3]);
}

template <class Term> static f64 sum_in_order(Terms<Term> terms) {
    f64 sum = 0;
    terms.add(terms.left(), &sum, 1);
    return sum;
}

// Every group of 8 starts with the partial sum before.
static f64 sum_rotating(const f32* x, int64_t len) {
    f64 sums[8]{};
    const int64_t groups = len / 8;
    for (int64_t i = 0; i < len; ++i) sums[(i < 8 * groups ? i - i / 8 : -groups) & 7] += x[i];
    return ((sums[0] + sums[4]) + (sums[2] + sums[6])) + ((sums[1] + sums[5]) + (sums[3] + sums[7]));
}

template <class Term> static f64 sum_in_groups(Terms<Term> terms) {
    if (terms.left() < 16) return sum_in_order(terms);
    const int64_t len = terms.left();
    f64 sums[8]{};
    terms.add(len & ~15, sums, 8);
    fold(sums, 4);
    f64 sum = (sums[0] + sums[2]) + (sums[1] + sums[3]);
    if (len & 12) {
        f64 rest[4]{sum};
        terms.add(len & 12, rest, 4);
        sum = join(rest);
    }
    terms.add(len & 3, &sum, 1);
    return sum;
}

// The fast sums add blocks of elements in single precision, but for the portable level.
template <class Term> static f64 sum_fast(Terms<Term> terms) {
    f64 sum[4]{};
    constexpr int64_t block = level == zelCpuLevelPortable ? 1024 : level < zelCpuLevelAvx ? 32768 : 8192;
    while (const int64_t count = smaller(terms.left(), block)) {
        if constexpr (level == zelCpuLevelPortable) {
            f64 part = 0;
            terms.add(count, &part, 1);
            sum[0] += part;
        } else if constexpr (level < zelCpuLevelAvx) {
            f32 sums[16]{};
            terms.add(count & ~15, sums, 16);
            fold(sums, 8);
            fold(sums, 4);
            terms.add(count & 12, sums, 4);
            terms.add(count & 2, sums, 2);
            terms.add(count & 1, sums, 1);
            fold(sums, 2);
            sum[0] += sums[0];
            sum[0] += sums[1];
        } else {
            f32 sums[32]{};
            terms.add(count & ~31, sums, 32);
            for (int half = 16; half >= 8; half /= 2) {
                fold(sums, half);
                terms.add(count & half, sums, half);
            }
            for (int lanes = 4; lanes; lanes /= 2) terms.add(count & lanes, sums, lanes);
            for (int i = 0; i < 4; ++i) sum[i] += f64{sums[i]} + sums[i + 4];
        }
    }
    return (sum[0] + sum[1]) + (sum[2] + sum[3]);
}

ZelStatus zelVecSum_32f(const float* src, int len, float* sum, ZelHint hint) {
    if (const ZelStatus wrong = check(src && sum, {len, 1})) return wrong;
    const Terms terms{[=](int64_t i) { return src[i]; }, 0, len};
    f64 exact;
    if (hint == zelHintFast)
        exact = sum_fast(terms);
    else if constexpr (level == zelCpuLevelPortable)
        exact = sum_in_order(terms);
    else if constexpr (level < zelCpuLevelAvx)
        exact = sum_rotating(src, len);
    else
        exact = sum_in_groups(terms);
    *sum = static_cast<f32>(exact);
    return zelStsNoErr;
}

// Single precision is enough while the squares stay in its range.
template <class Difference> static f32 norm(Difference difference, int64_t len) {
    if constexpr (has_vectors) {
        const auto square = [=](int64_t i) {
            const f32 d = difference(i, f32());
            return d * d;
        };
        Terms terms{square, int64_t{0}, len};
        f32 sums[8]{};
        terms.add(len & ~7, sums, 8);
        for (int lanes = 4; lanes; lanes /= 2) terms.add(len & lanes, sums, lanes);
        fold(sums, 4);
        const f32 sum = (sums[0] + sums[2]) + (sums[1] + sums[3]);
        if (__builtin_isnormal(sum)) return __builtin_sqrtf(sum);
    }
    const auto square = [=](int64_t i) {
        const f64 d = difference(i, f64());
        return d * d;
    };
    return static_cast<f32>(__builtin_sqrt(sum_in_order(Terms{square, int64_t{0}, len})));
}

ZelStatus zelVecNormL2_32f(const float* src, int len, float* result) {
    if (const ZelStatus wrong = check(src && result, {len, 1})) return wrong;
    *result = norm([=](int64_t i, auto precision) { return decltype(precision){src[i]}; }, len);
    return zelStsNoErr;
}
ZelStatus zelVecNormDiffL2_32f(const float* a, const float* b, int len, float* result) {
    if (const ZelStatus wrong = check(a && b && result, {len, 1})) return wrong;
    *result = norm([=](int64_t i, auto precision) { return decltype(precision){a[i]} - b[i]; }, len);
    return zelStsNoErr;
}
}
