#include <string.h>

#include "zel/image/copy_convert/operations.h"

using zel::byte_offset;

template <class Sample>
static ZelStatus copy(const Sample* src, int64_t src_step, Sample* dst, int64_t dst_step, ZelSize roi) {
    if (!src || !dst) return zelStsNullPtrErr;
    if (roi.width < 1 || roi.height < 1) return zelStsSizeErr;
    for (int y = 0; y < roi.height; ++y)
        memcpy(byte_offset(dst, y * dst_step), byte_offset(src, y * src_step), roi.width * sizeof(Sample));
    return zelStsNoErr;
}

ZelStatus zelImgCopy_8u_c1(const uint8_t* src, int src_step, uint8_t* dst, int dst_step, ZelSize roi) {
    return copy(src, src_step, dst, dst_step, roi);
}
