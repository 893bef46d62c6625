#include "zel/core/rows.h"
#include "zel/image/threshold_stats/operations.h"

namespace zel::ZEL_LEVEL {

// `inside` for samples from `lowest` to `lowest + span`, its complement for the others
static void compare_row(const u8* src, u8* dst, int64_t count, u8 lowest, u8 span, u8 inside) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i)
        dst[i] = static_cast<u8>(src[i] - lowest) <= span ? inside : static_cast<u8>(~inside);
}

ZelStatus zelImgCompareC_8u_c1(const uint8_t* src, int src_step, uint8_t value, uint8_t* dst, int dst_step,
                               ZelSize roi, ZelCmpOp op) {
    if (!src || !dst) return zelStsNullPtrErr;
    if (src_step < 1 || dst_step < 1) return zelStsStepErr;
    if (const ZelStatus wrong = check(true, roi)) return wrong;
    const auto compare = [&](int lowest, int highest, int inside) {
        return for_each_row(compare_row, {src, src_step}, {dst, dst_step}, roi, lowest, highest - lowest,
                            inside);
    };
    switch (op) {
        case zelCmpLess: return compare(value, 255, 0);
        case zelCmpLessEq: return compare(0, value, 255);
        case zelCmpEq: return compare(value, value, 255);
        case zelCmpGreaterEq: return compare(value, 255, 255);
        case zelCmpGreater: return compare(0, value, 0);
    }
    return zelStsNotSupportedModeErr;
}
}
