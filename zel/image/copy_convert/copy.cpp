#include <string.h>

#include <algorithm>

#include "zel/image/copy_convert/operations.h"

using zel::byte_offset;

template <class Pixel, class Sample>
static ZelStatus copy(const Sample* src, int64_t src_step, Sample* dst, int64_t dst_step, ZelSize roi) {
    if (!src || !dst) return zelStsNullPtrErr;
    if (roi.width < 1 || roi.height < 1) return zelStsSizeErr;
    const size_t row = roi.width * sizeof(Pixel);
    for (int y = 0; y < roi.height; ++y)
        memcpy(byte_offset(dst, y * dst_step), byte_offset(src, y * src_step), row);
    return zelStsNoErr;
}

ZelStatus zelImgCopy_8u_c1(const uint8_t* src, int src_step, uint8_t* dst, int dst_step, ZelSize roi) {
    return copy<uint8_t>(src, src_step, dst, dst_step, roi);
}
ZelStatus zelImgCopy_8u_c4(const uint8_t* src, int src_step, uint8_t* dst, int dst_step, ZelSize roi) {
    return copy<uint32_t>(src, src_step, dst, dst_step, roi);
}
ZelStatus zelImgCopy_16u_c1(const uint16_t* src, int src_step, uint16_t* dst, int dst_step, ZelSize roi) {
    return copy<uint16_t>(src, src_step, dst, dst_step, roi);
}
ZelStatus zelImgCopy_32f_c1(const float* src, int src_step, float* dst, int dst_step, ZelSize roi) {
    return copy<float>(src, src_step, dst, dst_step, roi);
}

static ZelStatus check_border(bool pointers, int src_step, ZelSize src_size, int dst_step, ZelSize dst_size,
                              int top, int left) {
    if (!pointers) return zelStsNullPtrErr;
    if (src_step < 1 || dst_step < 1) return zelStsStepErr;
    const bool fits = top >= 0 && left >= 0 && src_size.width > 0 && src_size.height > 0 &&
                      int64_t{left} + src_size.width <= dst_size.width &&
                      int64_t{top} + src_size.height <= dst_size.height;
    return fits ? zelStsNoErr : zelStsSizeErr;
}

template <class Sample> static ZelStatus replicate_border(const Sample* src, int src_step, ZelSize src_size,
                                                          Sample* dst, int dst_step, ZelSize dst_size,
                                                          int top, int left) {
    const bool in_place = src == dst;
    if (in_place) src_step = dst_step;
    if (const ZelStatus wrong = check_border(src && dst, src_step, src_size, dst_step, dst_size, top, left))
        return wrong;
    if (in_place) dst = byte_offset(dst - left, -int64_t{top} * dst_step);

    const auto row = [&](int y) { return byte_offset(dst, int64_t{y} * dst_step); };
    for (int y = top; y < top + src_size.height; ++y) {
        Sample* const to = row(y);
        const Sample* const from = byte_offset(src, int64_t{y - top} * src_step);
        if (!in_place) memcpy(to + left, from, src_size.width * sizeof(Sample));
        std::fill_n(to, left, from[0]);
        std::fill(to + left + src_size.width, to + dst_size.width, from[src_size.width - 1]);
    }
    const size_t bytes = dst_size.width * sizeof(Sample);
    for (int y = 0; y < top; ++y) memcpy(row(y), row(top), bytes);
    for (int y = top + src_size.height; y < dst_size.height; ++y)
        memcpy(row(y), row(top + src_size.height - 1), bytes);
    return zelStsNoErr;
}

ZelStatus zelImgCopyReplicateBorder_8u_c1(const uint8_t* src, int src_step, ZelSize src_size, uint8_t* dst,
                                          int dst_step, ZelSize dst_size, int top, int left) {
    return replicate_border(src, src_step, src_size, dst, dst_step, dst_size, top, left);
}
ZelStatus zelImgCopyReplicateBorder_16u_c1(const uint16_t* src, int src_step, ZelSize src_size, uint16_t* dst,
                                           int dst_step, ZelSize dst_size, int top, int left) {
    return replicate_border(src, src_step, src_size, dst, dst_step, dst_size, top, left);
}
ZelStatus zelImgCopyReplicateBorder_16s_c1(const int16_t* src, int src_step, ZelSize src_size, int16_t* dst,
                                           int dst_step, ZelSize dst_size, int top, int left) {
    return replicate_border(src, src_step, src_size, dst, dst_step, dst_size, top, left);
}

template <class Sample> static ZelStatus const_border(const Sample* src, int src_step, ZelSize src_size,
                                                      Sample* dst, int dst_step, ZelSize dst_size, int top,
                                                      int left, Sample value) {
    if (const ZelStatus wrong = check_border(src && dst, src_step, src_size, dst_step, dst_size, top, left))
        return wrong;
    for (int y = 0; y < dst_size.height; ++y) {
        Sample* const to = byte_offset(dst, int64_t{y} * dst_step);
        if (y < top || y >= top + src_size.height) {
            std::fill_n(to, dst_size.width, value);
            continue;
        }
        std::fill_n(to, left, value);
        memcpy(to + left, byte_offset(src, int64_t{y - top} * src_step), src_size.width * sizeof(Sample));
        std::fill(to + left + src_size.width, to + dst_size.width, value);
    }
    return zelStsNoErr;
}

ZelStatus zelImgCopyConstBorder_8u_c1(const uint8_t* src, int src_step, ZelSize src_size, uint8_t* dst,
                                      int dst_step, ZelSize dst_size, int top, int left, uint8_t value) {
    return const_border(src, src_step, src_size, dst, dst_step, dst_size, top, left, value);
}
ZelStatus zelImgCopyConstBorder_16u_c1(const uint16_t* src, int src_step, ZelSize src_size, uint16_t* dst,
                                       int dst_step, ZelSize dst_size, int top, int left, uint16_t value) {
    return const_border(src, src_step, src_size, dst, dst_step, dst_size, top, left, value);
}
ZelStatus zelImgCopyConstBorder_16s_c1(const int16_t* src, int src_step, ZelSize src_size, int16_t* dst,
                                       int dst_step, ZelSize dst_size, int top, int left, int16_t value) {
    return const_border(src, src_step, src_size, dst, dst_step, dst_size, top, left, value);
}
