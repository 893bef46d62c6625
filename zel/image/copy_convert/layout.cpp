#include "zel/core/rows.h"
#include "zel/image/copy_convert/operations.h"

namespace zel::ZEL_LEVEL {

template <class Sample>
static void interleave_row(const Sample* a, const Sample* b, const Sample* c, Sample* dst, int64_t count) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) {
        dst[3 * i] = a[i];
        dst[3 * i + 1] = b[i];
        dst[3 * i + 2] = c[i];
    }
}

template <class Sample> static ZelStatus interleave(const Sample* const src[3], int64_t src_step, Sample* dst,
                                                    int64_t dst_step, ZelSize roi) {
    if (const ZelStatus wrong = check(src && src[0] && src[1] && src[2] && dst, roi)) return wrong;
    for (int64_t y = 0; y < roi.height; ++y) {
        const auto row = [&](int plane) { return byte_offset(src[plane], y * src_step); };
        interleave_row(row(0), row(1), row(2), byte_offset(dst, y * dst_step), roi.width);
    }
    return zelStsNoErr;
}

ZelStatus zelImgCopy_8u_p3c3(const uint8_t* const src[3], int src_step, uint8_t* dst, int dst_step,
                             ZelSize roi) {
    return interleave(src, src_step, dst, dst_step, roi);
}
ZelStatus zelImgCopy_16u_p3c3(const uint16_t* const src[3], int src_step, uint16_t* dst, int dst_step,
                              ZelSize roi) {
    return interleave(src, src_step, dst, dst_step, roi);
}

static void pack_row(const u8* luma, const u8* chroma, u8* dst, int64_t count) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) {
        dst[2 * i] = luma[i];
        dst[2 * i + 1] = chroma[i];
    }
}
static void take_every_second(const u8* src, u8* dst, int64_t count) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) dst[i] = src[2 * i];
}

ZelStatus zelImgYuv420ToYuv422_8u_p2c2(const uint8_t* luma, int luma_step, const uint8_t* chroma,
                                       int chroma_step, uint8_t* dst, int dst_step, ZelSize roi) {
    const ZelSize even{roi.width & ~1, roi.height & ~1};
    if (const ZelStatus wrong = check(luma && chroma && dst, even)) return wrong;
    for (int64_t y = 0; y < even.height; ++y)
        pack_row(byte_offset(luma, y * luma_step), byte_offset(chroma, y / 2 * chroma_step),
                 byte_offset(dst, y * dst_step), even.width);
    return zelStsNoErr;
}

ZelStatus zelImgYuv422ToYuv420_8u_c2p2(const uint8_t* src, int src_step, uint8_t* luma, int luma_step,
                                       uint8_t* chroma, int chroma_step, ZelSize roi) {
    const ZelSize even{roi.width & ~1, roi.height & ~1};
    if (const ZelStatus wrong = check(src && luma && chroma, even)) return wrong;
    for (int64_t y = 0; y < even.height; ++y) {
        const u8* const row = byte_offset(src, y * src_step);
        take_every_second(row, byte_offset(luma, y * luma_step), even.width);
        if (y % 2 == 0) take_every_second(row + 1, byte_offset(chroma, y / 2 * chroma_step), even.width);
    }
    return zelStsNoErr;
}
}
