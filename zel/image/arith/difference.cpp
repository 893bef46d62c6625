#include "zel/core/rows.h"
#include "zel/core/saturate.h"
#include "zel/image/arith/operations.h"

// The build compiles this file once for each processor level, each time with another name for ZEL_LEVEL.
namespace zel::ZEL_LEVEL {

static f32 abs_diff(f32 a, f32 b) { return __builtin_fabsf(a - b); }
template <class T> static T abs_diff(T a, T b) { return a > b ? a - b : b - a; }

template <class T> static void abs_diff_row(const T* a, const T* b, T* dst, int64_t count) {
#pragma GCC ivdep   // an image may be its own result, but images never overlap in part
    for (int64_t i = 0; i < count; ++i) dst[i] = abs_diff(a[i], b[i]);
}
template <class T> static void abs_diff_constant_row(const T* src, T* dst, int64_t count, T value) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) dst[i] = abs_diff(src[i], value);
}

#define ZEL_ABS_DIFF(name, T)                                                                           \
    ZelStatus name(const T* a, int a_step, const T* b, int b_step, T* dst, int dst_step, ZelSize roi) { \
        if (const ZelStatus wrong = check_whole_rows<T>(a && b && dst, roi, a_step, b_step, dst_step))  \
            return wrong;                                                                               \
        return for_each_row(abs_diff_row<T>, {a, a_step}, {b, b_step}, {dst, dst_step}, roi);           \
    }
ZEL_ABS_DIFF(zelImgAbsDiff_8u_c1, uint8_t)
ZEL_ABS_DIFF(zelImgAbsDiff_16u_c1, uint16_t)
ZEL_ABS_DIFF(zelImgAbsDiff_32f_c1, float)
#undef ZEL_ABS_DIFF

template <class T> static ZelStatus abs_diff_constant(Rows<const T> src, Rows<T> dst, ZelSize roi, T value) {
    if (const ZelStatus wrong = check_whole_rows<T>(src.data && dst.data, roi, src.step, dst.step))
        return wrong;
    return for_each_row(abs_diff_constant_row<T>, src, dst, roi, value);
}
ZelStatus zelImgAbsDiffC_8u_c1(const uint8_t* src, int src_step, uint8_t* dst, int dst_step, ZelSize roi,
                               int value) {
    return abs_diff_constant<u8>({src, src_step}, {dst, dst_step}, roi, saturated<u8>(value));
}
ZelStatus zelImgAbsDiffC_16u_c1(const uint16_t* src, int src_step, uint16_t* dst, int dst_step, ZelSize roi,
                                int value) {
    return abs_diff_constant<u16>({src, src_step}, {dst, dst_step}, roi, saturated<u16>(value));
}
ZelStatus zelImgAbsDiffC_32f_c1(const float* src, int src_step, float* dst, int dst_step, ZelSize roi,
                                float value) {
    return abs_diff_constant<f32>({src, src_step}, {dst, dst_step}, roi, value);
}

static f32 absolute(f32 value) { return __builtin_fabsf(value); }
static f64 absolute(f64 value) { return __builtin_fabs(value); }
template <class T> static T absolute(T value) {
    const T negatable = larger(value, T(-highest<T>));
    return negatable < 0 ? -negatable : negatable;
}
template <class T> static void absolute_row(const T* src, T* dst, int64_t count) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) dst[i] = absolute(src[i]);
}

template <class T> static ZelStatus absolute(Rows<const T> src, Rows<T> dst, ZelSize roi) {
    if (const ZelStatus wrong = check(src.data && dst.data, roi, int(src.step), int(dst.step))) return wrong;
    if (sizeof(T) == 2) src.step &= ~1, dst.step &= ~1;
    return for_each_row(absolute_row<T>, src, dst, roi);
}
ZelStatus zelImgAbs_16s_c1(const int16_t* src, int src_step, int16_t* dst, int dst_step, ZelSize roi) {
    return absolute<s16>({src, src_step}, {dst, dst_step}, roi);
}
ZelStatus zelImgAbs_32s_c1(const int32_t* src, int src_step, int32_t* dst, int dst_step, ZelSize roi) {
    return absolute<s32>({src, src_step}, {dst, dst_step}, roi);
}
ZelStatus zelImgAbs_32f_c1(const float* src, int src_step, float* dst, int dst_step, ZelSize roi) {
    return absolute<f32>({src, src_step}, {dst, dst_step}, roi);
}
ZelStatus zelImgAbs_64f_c1(const double* src, int src_step, double* dst, int dst_step, ZelSize roi) {
    return absolute<f64>({src, src_step}, {dst, dst_step}, roi);
}
}
