#include "zel/core/rounding.h"
#include "zel/core/rows.h"
#include "zel/image/arith/operations.h"

namespace zel::ZEL_LEVEL {

[[gnu::noinline]] static void root_row(const u16* src, u16* dst, int64_t count, f64 factor) {
#pragma GCC ivdep
#pragma GCC unroll 1   // the divider is what takes long
    for (int64_t i = 0; i < count; ++i)
        dst[i] = static_cast<u16>(smaller(NearestEven()(__builtin_sqrt(src[i]) * factor), 65535));
}

ZelStatus zelImgSqrt_16u_c1_sfs(const uint16_t* src, int src_step, uint16_t* dst, int dst_step, ZelSize roi,
                                int scale) {
    if (const ZelStatus wrong = check(src && dst, roi, src_step, dst_step)) return wrong;
    const UsualRounding guard;
    const f64 factor = scale_factor(larger(scale, -16));   // then all but 0 are saturated
    return for_each_row(root_row, {src, src_step & ~1}, {dst, dst_step & ~1}, roi, factor);
}
}
