#include "zel/core/rounding.h"
#include "zel/core/rows.h"
#include "zel/image/arith/operations.h"

namespace zel::ZEL_LEVEL {

// Inlined, its samples are addressed in ways that cost the portable level a fifth.
[[gnu::noinline]] static void multiply_row(const f32* a, const f32* b, f32* dst, int64_t count) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) dst[i] = a[i] * b[i];
}
ZelStatus zelImgMul_32f_c1(const float* a, int a_step, const float* b, int b_step, float* dst, int dst_step,
                           ZelSize roi) {
    return for_each_row(multiply_row, {a, a_step}, {b, b_step}, {dst, dst_step}, roi);
}

static void square_row(const f32* src, f32* dst, int64_t count) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) dst[i] = src[i] * src[i];
}
ZelStatus zelImgSqr_32f_c1(const float* src, int src_step, float* dst, int dst_step, ZelSize roi) {
    if (const ZelStatus wrong = check(src && dst, roi, src_step, dst_step)) return wrong;
    return for_each_row(square_row, {src, src_step}, {dst, dst_step}, roi);
}

[[gnu::noinline]] static void divide_row(const f32* a, const f32* b, f32* dst, int64_t count, bool* by_zero) {
    int zeros = 0;
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) {
        const f32 divisor = a[i] + 0.f;   // makes 0 of -0: the dividend alone decides about the sign
        zeros |= divisor == 0;
        dst[i] = b[i] / divisor;
    }
    *by_zero |= zeros;
}
ZelStatus zelImgDiv_32f_c1(const float* a, int a_step, const float* b, int b_step, float* dst, int dst_step,
                           ZelSize roi) {
    if (const ZelStatus wrong = check(a && b && dst, roi)) return wrong;
    if (a_step < 1 || b_step < 1 || dst_step < 1) return zelStsStepErr;
    const UsualRounding guard;
    bool by_zero = false;
    for_each_row(divide_row, {a, a_step}, {b, b_step}, {dst, dst_step}, roi, &by_zero);
    return by_zero ? zelStsDivByZero : zelStsNoErr;
}

static void add_constant_row(const f32* src, f32* dst, int64_t count, f32 value) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) dst[i] = src[i] + value;
}
ZelStatus zelImgAddC_32f_c1(const float* src, int src_step, float value, float* dst, int dst_step,
                            ZelSize roi) {
    return for_each_row(add_constant_row, {src, src_step}, {dst, dst_step}, roi, value);
}

static void multiply_constant_row(const f32* src, f32* dst, int64_t count, f32 value) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) dst[i] = src[i] * value;
}
ZelStatus zelImgMulC_32f_c1(const float* src, int src_step, float value, float* dst, int dst_step,
                            ZelSize roi) {
    return for_each_row(multiply_constant_row, {src, src_step}, {dst, dst_step}, roi, value);
}
ZelStatus zelImgDivC_32f_c1(const float* src, int src_step, float value, float* dst, int dst_step,
                            ZelSize roi) {
    if (const ZelStatus wrong = check(src && dst, roi, src_step, dst_step)) return wrong;
    if (value == 0) return zelStsDivByZeroErr;
    return for_each_row(multiply_constant_row, {src, src_step}, {dst, dst_step}, roi, 1 / value);
}

// Each level keeps its own rounding: once from double precision, twice, or once.
static f32 multiply_and_add(f32 a, f32 b, f32 c) {
    if constexpr (level == zelCpuLevelPortable) return static_cast<f32>(f64{a} * b + c);
    if constexpr (level == zelCpuLevelAvx2) return __builtin_fmaf(a, b, c);
    return a * b + c;
}
static void add_product_row(const f32* a, const f32* b, f32* dst, int64_t count) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) dst[i] = multiply_and_add(a[i], b[i], dst[i]);
}
ZelStatus zelImgAddProduct_32f_c1_i(const float* a, int a_step, const float* b, int b_step, float* dst,
                                    int dst_step, ZelSize roi) {
    if (const ZelStatus wrong = check_whole_rows<f32>(a && b && dst, roi, a_step, b_step, dst_step))
        return wrong;
    return for_each_row(add_product_row, {a, a_step}, {b, b_step}, {dst, dst_step}, roi);
}
}
