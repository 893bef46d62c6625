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

ZelStatus zelImgMinEvery_8u_c1_i(const uint8_t* src, int src_step, uint8_t* src_dst, int src_dst_step,
                                 ZelSize roi) {
    if (const ZelStatus wrong = check(src && src_dst, roi, src_step, src_dst_step)) return wrong;
    return for_each_row(smaller_row<u8>, {src, src_step}, {src_dst, src_dst_step}, roi);
}
ZelStatus zelImgMaxEvery_8u_c1_i(const uint8_t* src, int src_step, uint8_t* src_dst, int src_dst_step,
                                 ZelSize roi) {
    if (const ZelStatus wrong = check(src && src_dst, roi, src_step, src_dst_step)) return wrong;
    return for_each_row(larger_row<u8>, {src, src_step}, {src_dst, src_dst_step}, roi);
}
}
