#include "engines/registration/warp_cl.h"

ko_qv_warp_cl::ko_qv_warp_cl(ko_qv_opencl_handler& device)
    : double_precision_(device.double_precision),
      luma_(device, "engines/registration/warp", "warp_luma"),
      colours_(device, "engines/registration/warp", "warp_colours") {}

void ko_qv_warp_cl::run(const DeviceNv12<const uint8_t>& src, const Motion& motion,
                        const DeviceNv12<uint8_t>& dst) {
    const auto run_both = [&](const auto& full, const auto& half) {
        const DevicePlane luma = dst.luma.plane(), chroma = dst.chroma.plane();
        luma_.run({luma.width, luma.height}, src.luma, full, dst.luma);
        colours_.run({chroma.width / 2, chroma.height}, src.chroma, half, dst.chroma);
    };
    const Motion half = at_half_size(motion);
    if (double_precision_) return run_both(motion, half);
    struct Single {
        explicit Single(const Motion& motion) { std::copy_n(motion.c, 9, c); }
        float c[9];
    };
    run_both(Single(motion), Single(half));
}
