// The warps behind the public operations, for every type of samples and every layout of channels. They also
// know Catmull-Rom interpolation (zelInterCubicBC).
#pragma once
#include "zel/core/operation.h"
#include "zel/warp/channels.h"

namespace zel {
struct WarpSource {
    const void* data;
    ZelSize size;
    int step;
    ZelRect roi;
};
struct WarpDestination {
    void* data;
    int step;
    ZelRect roi;
};
}

ZelStatus zelImgWarpPerspectiveBody(const zel::WarpSource& src, const zel::WarpDestination& dst,
                                    int layout_code, const double coeffs[3][3], int interpolation);
ZelStatus zelImgWarpAffineBody(const zel::WarpSource& src, const zel::WarpDestination& dst, int layout_code,
                               const double coeffs[2][3], int interpolation);
ZelStatus zelImgWarpPerspectiveQuadBody(const zel::WarpSource& src, const double src_quad[4][2],
                                        const zel::WarpDestination& dst, const double dst_quad[4][2],
                                        int layout_code, int interpolation);
ZelStatus zelImgWarpAffineQuadBody(const zel::WarpSource& src, const double src_quad[4][2],
                                   const zel::WarpDestination& dst, const double dst_quad[4][2],
                                   int layout_code, int interpolation);
