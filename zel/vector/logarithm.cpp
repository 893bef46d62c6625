#include "zel/core/rounding.h"
#include "zel/core/rows.h"
#include "zel/vector/operations.h"

namespace zel::ZEL_LEVEL {

// For every number. Zeros and negative numbers leave a warning: the first one at the portable level, where
// the sign of -0 and of a NaN counts too, the last one at the others.
static f32 logarithm(f32 x, ZelStatus& warning) {
    const bool negative = has_vectors ? x < 0 : __builtin_signbit(x);
    if (negative || x == 0) {
        if (has_vectors || !warning) warning = negative ? zelStsLnNegArg : zelStsLnZeroArg;
        return negative ? __builtin_nanf("") : -__builtin_inff();
    }
    return static_cast<f32>(__builtin_log(f64{x}));
}

static f32 multiply_add(f32 a, f32 b, f32 c) {
    if constexpr (level == zelCpuLevelAvx2) return __builtin_fmaf(a, b, c);
    return a * b + c;
}

static s32 bits_of(f32 x) { return __builtin_bit_cast(s32, x); }

// x = 2^e * m with m from 2/3 to 4/3, and a polynomial around 1. For positive normal numbers, within 4 units
// in the last place.
static f32 fast_logarithm(f32 x) {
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

[[gnu::noinline]] static ZelStatus take_logarithms(const f32* src, f32* dst, int64_t len) {
    ZelStatus warning = zelStsNoErr;
    int64_t i = 0;
    while (i < len) {
        constexpr int block = 32;
        if constexpr (level >= zelCpuLevelSsse3)
            for (; i + block <= len; i += block) {
                u32 special = 0;
                for (int j = 0; j < block; ++j)
                    special |= static_cast<u32>(bits_of(src[i + j]) - 0x00800000) >= 0x7F000000;
                if (special) break;
#pragma GCC ivdep
                for (int j = 0; j < block; ++j) dst[i + j] = fast_logarithm(src[i + j]);
            }
        for (const int64_t end = smaller(i + block, len); i < end; ++i) dst[i] = logarithm(src[i], warning);
    }
    return warning;
}

ZelStatus zelVecLn_32f(const float* src, float* dst, int len) {
    if (const ZelStatus wrong = check(src && dst, {len, 1})) return wrong;
    const UsualRounding guard;
    return take_logarithms(src, dst, len);
}
}
