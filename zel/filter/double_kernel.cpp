#include "zel/core/cpu.h"
#include "zel/filter/operations.h"
#include "zel/filter/window.h"

using namespace zel;

static bool asks_for_buffer() {
    return zelDispatchLevel >= zelCpuLevelSsse3 && zelDispatchLevel <= zelCpuLevelSse41;
}

ZelStatus zelImgFilter2DGetBufferSize_64f(ZelSize kernel_size, int roi_width, int* size) {
    if (!size) return zelStsNullPtrErr;
    if (kernel_size.width < 1 || kernel_size.height < 1 || roi_width < 1) return zelStsSizeErr;
    const int64_t row = (int64_t{kernel_size.width} + 2) / 2 * 32 + int64_t{4} * kernel_size.width;
    if (!asks_for_buffer())
        *size = 0;
    else if (row <= (INT32_MAX - 15) / kernel_size.height)
        *size = static_cast<int>(row * kernel_size.height + 15);
    else
        return zelStsSizeErr;
    return zelStsNoErr;
}

ZelStatus zelImgFilter2D_64f_c1(const double* src, int src_step, double* dst, int dst_step, ZelSize roi,
                                const double* kernel, ZelSize kernel_size, ZelPoint anchor, uint8_t* buffer) {
    const Planes<double> planes{src, src_step, dst, dst_step, roi};
    if (const ZelStatus wrong = check(planes, kernel, kernel_size)) return wrong;
    if (asks_for_buffer() && !buffer) return zelStsNullPtrErr;
    return filter_pixels(planes, kernel, kernel_size, anchor, 1, false);
}
