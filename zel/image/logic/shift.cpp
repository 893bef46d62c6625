#include "zel/core/rows.h"
#include "zel/core/saturate.h"
#include "zel/image/logic/operations.h"

namespace zel::ZEL_LEVEL {

static void multiply_row(const u16* src, u16* dst, int64_t count, u16 factor) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) dst[i] = src[i] * factor;
}

ZelStatus zelImgLShiftC_16u_c1(const uint16_t* src, int src_step, uint32_t shift, uint16_t* dst, int dst_step,
                               ZelSize roi) {
    if (src && dst && smaller(src_step, dst_step) < 1) return zelStsStepErr;
    return for_each_row(multiply_row, {src, src_step}, {dst, dst_step}, roi, shift > 15 ? 0 : 1 << shift);
}
}
