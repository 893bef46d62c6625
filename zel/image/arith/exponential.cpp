#include <algorithm>
#include <cmath>
#include <numbers>

#include "zel/image/arith/operations.h"

using zel::byte_offset;

ZelStatus zelImgExp_16s_c1_sfs(const int16_t* src, int src_step, int16_t* dst, int dst_step, ZelSize roi,
                               int scale) {
    if (!src || !dst) return zelStsNullPtrErr;
    if (roi.width < 1 || roi.height < 1) return zelStsSizeErr;
    if (src_step < 1 || dst_step < 1) return zelStsStepErr;

    // From the last sample that gives 0 to one that gives 32767
    constexpr double ln2 = std::numbers::ln2;
    const int64_t first = static_cast<int64_t>(std::floor((scale - 1.0) * ln2)) - 1;
    int16_t results[16];
    for (int i = 0; i < 16; ++i)
        results[i] = static_cast<int16_t>(std::min(std::exp(first + i - scale * ln2) + 0.5, 32767.0));

    for (int64_t y = 0; y < roi.height; ++y) {
        const int16_t* const from = byte_offset(src, y * src_step);
        int16_t* const to = byte_offset(dst, y * dst_step);
        for (int64_t x = 0; x < roi.width; ++x) to[x] = results[std::clamp<int64_t>(from[x] - first, 0, 15)];
    }
    return zelStsNoErr;
}
