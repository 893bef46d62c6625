#include "zel/core/rows.h"
#include "zel/core/saturate.h"
#include "zel/image/logic/operations.h"

namespace zel::ZEL_LEVEL {

static ZelStatus check_steps_first(bool pointers, int src_step, int dst_step, ZelSize roi) {
    if (pointers && smaller(src_step, dst_step) < 1) return zelStsStepErr;
    return check(pointers, roi);
}

static void multiply_row(const u16* src, u16* dst, int64_t count, u16 factor) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) dst[i] = src[i] * factor;
}
ZelStatus zelImgLShiftC_16u_c1(const uint16_t* src, int src_step, uint32_t shift, uint16_t* dst, int dst_step,
                               ZelSize roi) {
    if (const ZelStatus wrong = check_steps_first(src && dst, src_step, dst_step, roi)) return wrong;
    const u16 factor = shift > 15 ? 0 : 1 << shift;
    return for_each_row(multiply_row, {src, src_step}, {dst, dst_step}, roi, factor);
}

struct Counts {
    int channel[4];   // 0 to 63, for samples in 64 bits
};
struct Left {
    s64 operator()(s64 value, int count) const { return value << count; }
};
struct Right {
    s64 operator()(s64 value, int count) const { return value >> count; }
};
template <class T, class Direction>
static void shift_row(const T* src, T* dst, int64_t pixels, ZelPixel pixel, Counts counts) {
    for (; pixels; --pixels, src += pixel.channels, dst += pixel.channels)
        for (int c = 0; c < pixel.written; ++c)
            dst[c] = static_cast<T>(Direction()(src[c], counts.channel[c]));
}
template <class Direction, class T>
static ZelStatus shift(ZelPixel pixel, Rows<const T> src, const u32* counts, Rows<T> dst, ZelSize roi) {
    const bool pointers = src.data && counts && dst.data;
    if (const ZelStatus wrong = check_steps_first(pointers, int(src.step), int(dst.step), roi)) return wrong;
    Counts limited{};
    for (int c = 0; c < pixel.written; ++c) limited.channel[c] = smaller(counts[c], 63u);
    return for_each_row(shift_row<T, Direction>, src, dst, roi, pixel, limited);
}

#define ZEL_SHIFT(name, Direction, T)                                                                        \
    ZelStatus name(ZelPixel pixel, const T* src, int src_step, const uint32_t* counts, T* dst, int dst_step, \
                   ZelSize roi) {                                                                            \
        return shift<Direction, T>(pixel, {src, src_step}, counts, {dst, dst_step}, roi);                    \
    }
ZEL_SHIFT(zelImgLShift_8u, Left, uint8_t)
ZEL_SHIFT(zelImgLShift_16u, Left, uint16_t)
ZEL_SHIFT(zelImgLShift_32s, Left, int32_t)
ZEL_SHIFT(zelImgRShift_8u, Right, uint8_t)
ZEL_SHIFT(zelImgRShift_8s, Right, int8_t)
ZEL_SHIFT(zelImgRShift_16u, Right, uint16_t)
ZEL_SHIFT(zelImgRShift_16s, Right, int16_t)
ZEL_SHIFT(zelImgRShift_32s, Right, int32_t)
#undef ZEL_SHIFT
}
