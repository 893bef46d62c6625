#include <string.h>

#include "zel/core/memory.h"
#include "zel/core/rows.h"
#include "zel/core/saturate.h"
#include "zel/filter/operations.h"

namespace zel::ZEL_LEVEL {

template <class Sample> static Sample lesser(Sample a, Sample b) { return smaller(a, b); }
template <> float lesser(float a, float b) { return b != b ? a : smaller(a, b); }

// row[x] becomes the least of the `mask_width` samples from x on: of 2, then 4, then 8 samples, and so on.
template <class Sample> static void least_along(Sample* row, s64 width, s64 mask_width) {
    for (s64 done = 1; done < mask_width;) {
        const s64 step = smaller(done, mask_width - done);
        done += step;
        const s64 count = width + mask_width - done;
        for (s64 x = 0; x < count; ++x) row[x] = lesser(row[x], row[x + step]);
    }
}

template <class Sample> static void least_of(const Sample* a, const Sample* b, const Sample* c,
                                             const Sample* d, const Sample* e, Sample* dst, s64 width) {
#pragma GCC ivdep
    for (s64 x = 0; x < width; ++x) dst[x] = lesser(lesser(lesser(a[x], b[x]), lesser(c[x], d[x])), e[x]);
}

template <class Sample> static ZelStatus minimum(const Sample* src, int src_step, Sample* dst, int dst_step,
                                                 ZelSize roi, ZelSize mask, ZelPoint anchor) {
    if (const ZelStatus wrong = check(src && dst, roi, src_step, dst_step)) return wrong;
    if (mask.width < 1 || mask.height < 1) return zelStsMaskSizeErr;
    if (anchor.x < 0 || anchor.x >= mask.width || anchor.y < 0 || anchor.y >= mask.height)
        return zelStsAnchorErr;

    // The rows of the mask, each already the least along the row. A new one takes the place of the oldest.
    const s64 length = s64{roi.width} + mask.width - 1, bytes = length * s64{sizeof(Sample)};
    void* const memory =
        bytes <= INT32_MAX / mask.height ? zelMalloc(static_cast<int>(bytes * mask.height)) : nullptr;
    if (!memory) return zelStsMemAllocErr;
    const Rows<Sample> ring{static_cast<Sample*>(memory), bytes}, to{dst, dst_step};
    const Rows<const Sample> from{byte_offset(src, -s64{anchor.y} * src_step) - anchor.x, src_step};
    const s64 last = mask.height - 1;
    for (s64 y = 0; y < roi.height + last; ++y) {
        Sample* const row = ring.row(y % mask.height);
        memcpy(row, from.row(y), bytes);
        least_along(row, roi.width, mask.width);
        if (y < last) continue;
        Sample* const out = to.row(y - last);
        const Sample* least = ring.data;
        for (s64 i = 1; i <= larger(last, s64{1}); i += 4) {
            const auto next = [&](s64 k) { return ring.row(smaller(i + k, last)); };
            least_of(least, next(0), next(1), next(2), next(3), out, roi.width);
            least = out;
        }
    }
    zelFree(memory);
    return zelStsNoErr;
}

#define ZEL_MINIMUM(name, Sample)                                                                         \
    ZelStatus name(const Sample* src, int src_step, Sample* dst, int dst_step, ZelSize roi, ZelSize mask, \
                   ZelPoint anchor) {                                                                     \
        return minimum(src, src_step, dst, dst_step, roi, mask, anchor);                                  \
    }
ZEL_MINIMUM(zelImgFilterMin_8u_c1, uint8_t)
ZEL_MINIMUM(zelImgFilterMin_16u_c1, uint16_t)
ZEL_MINIMUM(zelImgFilterMin_16s_c1, int16_t)
ZEL_MINIMUM(zelImgFilterMin_32f_c1, float)
}
