#include "zel/core/rows.h"
#include "zel/image/arith/operations.h"

namespace zel::ZEL_LEVEL {

static void multiply_row(const f32* a, const f32* b, f32* dst, int64_t count) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) dst[i] = a[i] * b[i];
}

ZelStatus zelImgMul_32f_c1(const float* a, int a_step, const float* b, int b_step, float* dst, int dst_step,
                           ZelSize roi) {
    return for_each_row(multiply_row, {a, a_step}, {b, b_step}, {dst, dst_step}, roi);
}
}
