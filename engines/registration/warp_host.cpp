#include "engines/registration/warp_host.h"

#include "core/error.h"
#include "platform/parallel.h"
#include "zel/warp/linear.h"

void ko_qv_warp_host(const View<const uint8_t>& src, const Motion& motion, const View<uint8_t>& dst) {
    const bool is_nv12 = src.layout == Layout::nv12;
    require(is_nv12 || src.layout == Layout::yuv420 || src.layout == Layout::yuv444,
            "Unsupported frame format.");
    require(src.size.width >= 4 && src.size.height >= 4, "The frame is too small to be warped.");
    parallel_for(3, [&](int i) {
        const Plane<const uint8_t>& from = src.planes[i];
        const Plane<uint8_t>& to = dst.planes[i];
        if (!to.data) return;
        const bool is_pairs = i == 1 && is_nv12;   // U and V interleaved
        const int columns = to.width / (is_pairs ? 2 : 1);
        const ZelWarpSource source{from.data, from.stride, columns - 1, from.height - 1};
        const Motion here = columns < dst.size.width ? at_half_size(motion) : motion;
        const auto& warp = is_pairs ? zelWarpLinearPerspective_8u_c2 : zelWarpLinearPerspective_8u;
        parallel_for_bands(to.height, 16, [&](int begin, int end) {
            for (int y = begin; y < end; ++y) warp(source, here.c, 0, y, to.row(y), columns);
        });
    });
}
