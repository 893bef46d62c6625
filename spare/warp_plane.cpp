#include "spare/warp_plane.h"

#include <algorithm>

#include "core/error.h"
#include "platform/parallel.h"
#include "zel/warp/operations.h"

void ko_qv_warp_plane_parallel(Plane<const uint8_t> src, const Motion& motion, Plane<uint8_t> dst,
                               ZelPoint origin) {
    const Motion from = moved_origin(motion, {0, 0}, {double(origin.x), double(origin.y)});
    double coefficients[3][3];
    std::copy_n(from.c, 9, &coefficients[0][0]);
    const bool affine = from.c[6] == 0 && from.c[7] == 0 && from.c[8] == 1;
    const auto warp = affine ? zelImgWarpAffine_8u_c1 : zelImgWarpPerspective_8u_c1;
    constexpr int band = 32;
    parallel_for_bands(dst.height, band, [&](int begin, int end) {
        const ZelRect rows{0, begin, dst.width, end - begin};
        check(warp(src.data, src.size(), src.stride, {0, 0, src.width, src.height}, dst.data, dst.stride,
                   rows, coefficients, zelInterLinear));
    });
}
