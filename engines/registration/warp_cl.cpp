#include "engines/registration/warp_cl.h"

WarpCl::WarpCl(ko_qv_opencl_handler& device)
    : luma_(device, "engines/registration/warp", "warp_luma"),
      colours_(device, "engines/registration/warp", "warp_colours") {}

namespace {
struct DeviceMotion {   // `Motion` in warp.cl
    explicit DeviceMotion(const Motion& motion) {
        for (int i = 0; i < 9; ++i) {
            c[i].high = motion.c[i];
            c[i].low = motion.c[i] - c[i].high;
        }
    }
    struct {
        float high, low;
    } c[9];
};
}

void WarpCl::run(const DeviceNv12<const uint8_t>& src, const Motion& motion, const DeviceNv12<uint8_t>& dst) {
    const DevicePlane luma = dst.luma.plane(), chroma = dst.chroma.plane();
    luma_.run({luma.width, luma.height}, src.luma, DeviceMotion(motion), dst.luma);
    colours_.run({chroma.width / 2, chroma.height}, src.chroma, DeviceMotion(at_half_size(motion)),
                 dst.chroma);
}
