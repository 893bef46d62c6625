#include "zel/core/rows.h"
#include "zel/core/saturate.h"
#include "zel/image/arith/operations.h"

namespace zel::ZEL_LEVEL {

static u16 abs_diff(u16 a, u16 b) { return a > b ? a - b : b - a; }
static void abs_diff_row(const u16* a, const u16* b, u16* dst, int64_t count) {
#pragma GCC ivdep   // images are the same or apart, never shifted
    for (int64_t i = 0; i < count; ++i) dst[i] = abs_diff(a[i], b[i]);
}

ZelStatus zelImgAbsDiff_16u_c1(const uint16_t* a, int a_step, const uint16_t* b, int b_step, uint16_t* dst,
                               int dst_step, ZelSize roi) {
    if (const ZelStatus wrong = check(a && b && dst, roi)) return wrong;
    if (smaller(smaller(a_step, b_step), dst_step) < int64_t{2} * roi.width) return zelStsStepErr;
    if ((a_step | b_step | dst_step) & 1) return zelStsNotEvenStepErr;
    return for_each_row(abs_diff_row, {a, a_step}, {b, b_step}, {dst, dst_step}, roi);
}
}
