#include "zel/core/rows.h"
#include "zel/core/saturate.h"
#include "zel/image/logic/operations.h"

namespace zel::ZEL_LEVEL {

template <class T> static void smaller_row(const T* src, T* src_dst, int64_t count) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) src_dst[i] = smaller(src[i], src_dst[i]);
}
template <class T> static void larger_row(const T* src, T* src_dst, int64_t count) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) src_dst[i] = larger(src[i], src_dst[i]);
}

#define ZEL_EXTREME(name, row, T)                                                                     \
    ZelStatus name(const T* src, int src_step, T* src_dst, int src_dst_step, ZelSize roi) {           \
        if (const ZelStatus wrong = check(src && src_dst, roi, src_step, src_dst_step)) return wrong; \
        return for_each_row(row<T>, {src, src_step}, {src_dst, src_dst_step}, roi);                   \
    }
ZEL_EXTREME(zelImgMinEvery_8u_c1_i, smaller_row, uint8_t)
ZEL_EXTREME(zelImgMaxEvery_8u_c1_i, larger_row, uint8_t)
ZEL_EXTREME(zelImgMinEvery_16u_c1_i, smaller_row, uint16_t)
ZEL_EXTREME(zelImgMaxEvery_16u_c1_i, larger_row, uint16_t)
#undef ZEL_EXTREME
}
