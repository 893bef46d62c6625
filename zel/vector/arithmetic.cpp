#include <string.h>

#include "zel/core/rounding.h"
#include "zel/core/rows.h"
#include "zel/vector/operations.h"

namespace zel::ZEL_LEVEL {

namespace {
struct Add {
    f32 operator()(f32 a, f32 b) const { return a + b; }
};
struct Multiply {
    f32 operator()(f32 a, f32 b) const { return a * b; }
};
}

template <class Formula> static void combine(const f32* a, const f32* b, f32* dst, int64_t len) {
#pragma GCC ivdep
    for (int64_t i = 0; i < len; ++i) dst[i] = Formula()(a[i], b[i]);
}
ZelStatus zelVecAdd_32f(const float* a, const float* b, float* dst, int len) {
    return for_each_row(combine<Add>, {a, 0}, {b, 0}, {dst, 0}, {len, 1});
}
ZelStatus zelVecMul_32f(const float* a, const float* b, float* dst, int len) {
    return for_each_row(combine<Multiply>, {a, 0}, {b, 0}, {dst, 0}, {len, 1});
}
ZelStatus zelVecSqr_32f(const float* src, float* dst, int len) { return zelVecMul_32f(src, src, dst, len); }

template <class Formula> static void combine_constant(const f32* src, f32* dst, int64_t len, f32 value) {
#pragma GCC ivdep
    for (int64_t i = 0; i < len; ++i) dst[i] = Formula()(src[i], value);
}
static void copy(const f32* src, f32* dst, int64_t len, f32) { memmove(dst, src, len * sizeof(f32)); }
static void clear(const f32*, f32* dst, int64_t len, f32) { memset(dst, 0, len * sizeof(f32)); }

// Constants that change nothing leave -0 and NaNs as they are, and 0 makes them 0.
ZelStatus zelVecAddC_32f(const float* src, float value, float* dst, int len) {
    return for_each_row(value == 0 ? copy : combine_constant<Add>, {src, 0}, {dst, 0}, {len, 1}, value);
}
ZelStatus zelVecSubC_32f(const float* src, float value, float* dst, int len) {
    return zelVecAddC_32f(src, -value, dst, len);
}
ZelStatus zelVecMulC_32f(const float* src, float value, float* dst, int len) {
    const auto row = value == 1 ? copy : value == 0 ? clear : combine_constant<Multiply>;
    return for_each_row(row, {src, 0}, {dst, 0}, {len, 1}, value);
}
ZelStatus zelVecDivC_32f(const float* src, float value, float* dst, int len) {
    if (const ZelStatus wrong = check(src && dst, {len, 1})) return wrong;
    if (value == 0) return zelStsDivByZeroErr;
    return zelVecMulC_32f(src, 1 / value, dst, len);
}

static void absolute(const f32* src, f32* dst, int64_t len) {
#pragma GCC ivdep
    for (int64_t i = 0; i < len; ++i) dst[i] = __builtin_fabsf(src[i]);
}
ZelStatus zelVecAbs_32f(const float* src, float* dst, int len) {
    return for_each_row(absolute, {src, 0}, {dst, 0}, {len, 1});
}

// Whether there was a divisor of 0. Its sign plays no part.
[[gnu::noinline]] static bool divide(const f32* divisors, const f32* src, f32* dst, int64_t len) {
    u32 zeros = 0;
#pragma GCC ivdep
    for (int64_t i = 0; i < len; ++i) {
        const f32 divisor = divisors[i];
        zeros |= divisor == 0;
        dst[i] = src[i] / (divisor == 0 ? 0 : divisor);
    }
    return zeros;
}
ZelStatus zelVecDiv_32f(const float* divisors, const float* src, float* dst, int len) {
    if (const ZelStatus wrong = check(divisors && src && dst, {len, 1})) return wrong;
    const UsualRounding guard;
    return divide(divisors, src, dst, len) ? zelStsDivByZero : zelStsNoErr;
}

// Whether there was a negative number, which a NaN is at the portable level.
[[gnu::noinline]] static bool take_roots(const f32* src, f32* dst, int64_t len) {
    u32 negative = 0;
#pragma GCC ivdep
    for (int64_t i = 0; i < len; ++i) {
        const f32 x = src[i];
        negative |= has_vectors ? x < 0 : !(x >= 0);
        dst[i] = __builtin_sqrtf(x);
    }
    return negative;
}
ZelStatus zelVecSqrt_32f(const float* src, float* dst, int len) {
    if (const ZelStatus wrong = check(src && dst, {len, 1})) return wrong;
    const UsualRounding guard;
    return take_roots(src, dst, len) ? zelStsSqrtNegArg : zelStsNoErr;
}

// Exact products times 2^-scale, to the nearest number, halves to even
namespace {
struct Unscaled {
    s64 operator()(s64 product) const { return product; }
};
struct ScaledDown {
    int shift;   // 1 to 63
    s64 operator()(s64 product) const {
        return (product + ((s64{1} << (shift - 1)) - 1) + (product >> shift & 1)) >> shift;
    }
};
struct ScaledUp {
    int shift;   // 1 to 32
    s64 operator()(s64 product) const { return saturated<s32>(product) << shift; }
};
}
template <class Scale>
static void multiply_scaled(const s32* src, s32* dst, int64_t len, s32 value, Scale scaled) {
#pragma GCC ivdep
    for (int64_t i = 0; i < len; ++i) dst[i] = static_cast<s32>(saturated<s32>(scaled(s64{src[i]} * value)));
}
ZelStatus zelVecMulC_32s_sfs(const int32_t* src, int32_t value, int32_t* dst, int len, int scale) {
    const auto multiply = [&](auto row, auto scaled) {
        return for_each_row(row, {src, 0}, {dst, 0}, {len, 1}, value, scaled);
    };
    if (scale > 0) return multiply(multiply_scaled<ScaledDown>, ScaledDown{smaller(scale, 63)});
    if (scale < 0) return multiply(multiply_scaled<ScaledUp>, ScaledUp{-larger(scale, -32)});
    return multiply(multiply_scaled<Unscaled>, Unscaled{});
}
}
