#include "zel/core/rounding.h"
#include "zel/core/rows.h"
#include "zel/vector/operations.h"

namespace zel::ZEL_LEVEL {

static f32 multiply_add(f32 a, f32 b, f32 c) {
    if constexpr (level == zelCpuLevelAvx2) return __builtin_fmaf(a, b, c);
    return a * b + c;
}

constexpr bool has_polynomial = level >= zelCpuLevelSsse3;

static u32 bits_of(f32 x) { return __builtin_bit_cast(u32, x); }

// A positive normal number
static bool is_usual(f32 x) { return bits_of(x) - 0x00800000 < 0x7F000000; }

// x = 2^e * m with m from 2/3 to 4/3, and a polynomial around 1: within 4 units in the last place. As a call,
// it would keep the loop from becoming vectors.
[[gnu::always_inline]] inline f32 polynomial(f32 x) {
    constexpr s32 two_thirds = 0x3F2AAAAB;
    const s32 distance = bits_of(x) - two_thirds;
    const f32 e = distance >> 23, f = __builtin_bit_cast(f32, (distance & 0x7FFFFF) + two_thirds) - 1;
    f32 q = multiply_add(-0.15177205f, f, 0.16964881f);
    q = multiply_add(q, f, -0.16462457f);
    q = multiply_add(q, f, 0.19822504f);
    q = multiply_add(q, f, -0.25004664f);
    q = multiply_add(q, f, 0.33336565f);
    q = multiply_add(q, f, -0.5f);
    return multiply_add(e, 0.6931472f, multiply_add(q * f, f, f));
}

// Zeros and negative numbers leave a warning: the first one at the portable level, where the sign of -0 and
// of a NaN counts too, the last one at the others.
static f32 logarithm(f32 x, ZelStatus& warning) {
    if (has_polynomial && is_usual(x)) return polynomial(x);
    const bool negative = has_vectors ? x < 0 : __builtin_signbit(x);
    if (negative || x == 0) {
        if (has_vectors || !warning) warning = negative ? zelStsLnNegArg : zelStsLnZeroArg;
        return negative ? -__builtin_nanf("") : -__builtin_inff();
    }
    return static_cast<f32>(__builtin_log(f64{x}));
}

constexpr int block = 32;
static bool all_usual(const f32* x) {
    u32 unusual = 0;
    for (int i = 0; i < block; ++i) unusual |= !is_usual(x[i]);
    return !unusual;
}

[[gnu::noinline]] static ZelStatus take_logarithms(const f32* src, f32* dst, int64_t len) {
    ZelStatus warning = zelStsNoErr;
    for (; len > 0; len -= block, src += block, dst += block) {
        if (has_polynomial && len >= block && all_usual(src)) {
#pragma GCC ivdep
            for (int i = 0; i < block; ++i) dst[i] = polynomial(src[i]);
        } else {
            for (int i = 0; i < smaller(len, int64_t{block}); ++i) dst[i] = logarithm(src[i], warning);
        }
    }
    return warning;
}

ZelStatus zelVecLn_32f(const float* src, float* dst, int len) {
    if (const ZelStatus wrong = check(src && dst, {len, 1})) return wrong;
    const UsualRounding guard;
    return take_logarithms(src, dst, len);
}
}
