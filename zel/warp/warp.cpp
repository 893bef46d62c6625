#include "zel/warp/warp.h"

#include "zel/warp/operations.h"
#include "zel/warp/sampler.h"
#include "zel/warp/smooth_edge.h"

using namespace zel;

namespace {
struct Warp {
    WarpSource src;
    WarpDestination dst;
    bool affine;
    int layout_code, interpolation;
};

bool lies_in(const Quad& quad, Bounds bounds) {
    return std::all_of(quad.vertex, quad.vertex + 4, [=](Point p) { return bounds.contains(p); });
}
bool is_region(ZelRect r) { return r.x >= 0 && r.y >= 0 && r.width > 0 && r.height > 0; }

// What all warps check first, and in this order. Small sources allow simpler interpolations only.
ZelStatus open(Warp& warp, bool transform_is_given) {
    const auto& [src, dst, affine, layout_code, _] = warp;
    if (!src.data || !dst.data || !transform_is_given) return zelStsNullPtrErr;
    if (src.size.width < 1 || src.size.height < 1 || !is_region(src.roi) || !is_region(dst.roi))
        return zelStsSizeErr;
    if (!affine && (src.step < 1 || dst.step < 1)) return zelStsStepErr;
    int& interpolation = warp.interpolation;
    interpolation &= ~zelInterSmoothEdge;
    if (interpolation != zelInterNearest && interpolation != zelInterLinear &&
        interpolation != zelInterCubic && interpolation != zelInterCubicBC)
        return zelStsInterpolationErr;
    if (!Channels<const uint8_t>(src.data, src.step, layout_code).are_complete() ||
        !Channels<uint8_t>(dst.data, dst.step, layout_code).are_complete())
        return zelStsNullPtrErr;
    const int side = std::min(src.size.width, src.size.height);
    if (side == 1)
        interpolation = zelInterNearest;
    else if (side < 4 && interpolation == zelInterCubic)
        interpolation = zelInterLinear;
    return zelStsNoErr;
}

// Leaves of the source region what lies in the source; nothing may be left.
bool clip(WarpSource& src) {
    src.roi.width = std::min(src.roi.width, src.size.width - src.roi.x);
    src.roi.height = std::min(src.roi.height, src.size.height - src.roi.y);
    return src.roi.width > 0 && src.roi.height > 0;
}

// Writes the pixels of the destination region that lie inside `shape`, if there is one. With `test_source`
// only those that show a point of the source region: not every shape makes sure of it.
ZelStatus fill(const Warp& warp, const Transform& to_source, const Quad* shape, bool test_source) {
    const auto& [src, dst, affine, layout_code, interpolation] = warp;
    const Sampler sampler{{src.data, src.step, layout_code},
                          src.size,
                          {dst.data, dst.step, layout_code},
                          layout_code,
                          to_source,
                          affine,
                          interpolation};
    const Bounds source_region = bounds_of(src.roi), region = bounds_of(dst.roi);
    const Bounds covered = shape ? bounds_of(*shape) : region;
    const int last_column = static_cast<int>(std::min<double>(region.right, INT32_MAX));
    // One more row at each end: a side may lie on it but for rounding.
    const double first_row = std::max(region.top, std::floor(covered.top)),
                 last_row = std::min<double>({region.bottom, std::ceil(covered.bottom), INT32_MAX});

    bool written = false;
    const auto write = [&](Span columns, int y) {
        if (columns.first > columns.last) return;
        sampler.write(columns.first, y, columns.last - columns.first + 1);
        written = true;
    };
    for (double row = first_row; row <= last_row; ++row) {
        const int y = static_cast<int>(row);
        const Span columns =
            shape ? span_of(*shape, y, dst.roi.x, last_column) : Span{dst.roi.x, last_column};
        if (!test_source) {
            write(columns, y);
            continue;
        }
        const RowTransform row_to_source(to_source.c, y);
        for (int side : {1, -1}) write(span_into(source_region, row_to_source, side, columns), y);
    }
    return written ? zelStsNoErr : zelStsWrongIntersectQuad;
}

bool is_finite(const Transform& t) {
    return std::all_of(t.c, t.c + 9, [](double value) { return std::isfinite(value); });
}
// Whether an affine transform keeps an area
bool is_regular(const double* c) {
    const double p = c[0] * c[4], q = c[1] * c[3];
    return (std::abs(p) > 1e-200 ? std::abs((p - q) / p) : std::abs(q)) > 1e-10;
}

Transform affine(const double coeffs[2][3]) {
    Transform t{{0, 0, 0, 0, 0, 0, 0, 0, 1}};
    memcpy(t.c, coeffs, 6 * sizeof(double));
    return t;
}
Transform perspective(const double coeffs[3][3]) {
    Transform t;
    memcpy(t.c, coeffs, sizeof t.c);
    return t;
}
Quad quad_of(const double vertices[4][2]) {
    Quad quad;
    memcpy(quad.vertex, vertices, sizeof quad.vertex);
    return quad;
}

ZelStatus corners(ZelRect rect, const Transform& transform, double quad[4][2]) {
    if (!is_region(rect)) return zelStsSizeErr;
    const Quad there = mapped(transform, rect);
    memcpy(quad, there.vertex, sizeof there.vertex);
    return is_convex(there) ? zelStsNoErr : zelStsCoeffErr;
}
}

ZelStatus zelImgGetPerspectiveQuad(ZelRect rect, double quad[4][2], const double coeffs[3][3]) {
    if (!quad || !coeffs) return zelStsNullPtrErr;
    return corners(rect, perspective(coeffs), quad);
}
ZelStatus zelImgGetAffineQuad(ZelRect rect, double quad[4][2], const double coeffs[2][3]) {
    if (!quad || !coeffs) return zelStsNullPtrErr;
    return corners(rect, affine(coeffs), quad);
}

ZelStatus zelImgWarpPerspectiveBody(const WarpSource& src, const WarpDestination& dst, int layout_code,
                                    const double coeffs[3][3], int interpolation) {
    Warp warp{src, dst, false, layout_code, interpolation};
    if (const ZelStatus wrong = open(warp, coeffs)) return wrong;
    const Transform to_source = perspective(coeffs);
    const double* const c = to_source.c;
    const bool has_area =
        is_regular(c) || c[6] * (c[1] * c[5] - c[2] * c[4]) - c[7] * (c[0] * c[5] - c[2] * c[3]) >= 1e-10;
    if (!is_finite(to_source) || !has_area || std::abs(c[8]) <= 1e-200) return zelStsCoeffErr;
    if (!clip(warp.src)) return zelStsWrongIntersectROI;
    const Quad shape = mapped(to_source.adjugate(), warp.src.roi);
    constexpr Bounds near{-1e6, -1e6, 1e6, 1e6};   // sides that run further miss pixels by rounding
    if (is_convex(shape) && lies_in(shape, near)) return fill(warp, to_source, &shape, false);
    // The source region reaches up to the horizon or across it: no shape says which pixels it covers.
    return fill(warp, to_source, nullptr, true);
}

ZelStatus zelImgWarpAffineBody(const WarpSource& src, const WarpDestination& dst, int layout_code,
                               const double coeffs[2][3], int interpolation) {
    Warp warp{src, dst, true, layout_code, interpolation};
    if (const ZelStatus wrong = open(warp, coeffs)) return wrong;
    const Transform to_source = affine(coeffs);
    if (!is_finite(to_source) || !is_regular(to_source.c)) return zelStsCoeffErr;
    if (!clip(warp.src)) return zelStsWrongIntersectROI;
    const Quad shape = mapped(to_source.adjugate(), warp.src.roi);
    if (!is_convex(shape)) return zelStsCoeffErr;
    return fill(warp, to_source, &shape, false);
}

static ZelStatus warp_quad(Warp warp, const double src_quad[4][2], const double dst_quad[4][2]) {
    const bool smooth = warp.interpolation & zelInterSmoothEdge;
    if (const ZelStatus wrong = open(warp, src_quad && dst_quad)) return wrong;
    const Quad from = quad_of(src_quad);
    Quad to = quad_of(dst_quad);
    if (!is_convex(from) || !is_convex(to)) return zelStsQuadErr;

    ZelStatus done = zelStsNoErr;
    if (warp.affine) {
        const Point fourth = affine_between(from, to)(from.vertex[3].x, from.vertex[3].y);
        const auto agree = [](double a, double b) {
            return std::abs(a - b) <= 1e-10 * std::max(std::abs(a), 1.0);
        };
        if (!agree(fourth.x, to.vertex[3].x) || !agree(fourth.y, to.vertex[3].y)) {
            done = zelStsAffineQuadChanged;
            to.vertex[3] = fourth;   // else left as it is, or rounding would make gaps between tiles
        }
    }
    if (!clip(warp.src)) return zelStsWrongIntersectROI;
    const bool inside = lies_in(from, bounds_of(warp.src.roi));
    const Transform to_source = warp.affine ? affine_between(to, from) : between(to, from);
    if (const ZelStatus nothing = fill(warp, to_source, &to, !inside)) return nothing;
    if (smooth && inside)
        zelImgWarpSmoothEdge(warp.dst.data, warp.dst.step, warp.layout_code, to, warp.dst.roi);
    return done;
}
ZelStatus zelImgWarpPerspectiveQuadBody(const WarpSource& src, const double src_quad[4][2],
                                        const WarpDestination& dst, const double dst_quad[4][2],
                                        int layout_code, int interpolation) {
    return warp_quad({src, dst, false, layout_code, interpolation}, src_quad, dst_quad);
}
ZelStatus zelImgWarpAffineQuadBody(const WarpSource& src, const double src_quad[4][2],
                                   const WarpDestination& dst, const double dst_quad[4][2], int layout_code,
                                   int interpolation) {
    return warp_quad({src, dst, true, layout_code, interpolation}, src_quad, dst_quad);
}

// The public operations refuse Catmull-Rom like any unknown interpolation.
static int offered(int interpolation) {
    return (interpolation & ~zelInterSmoothEdge) == zelInterCubicBC ? 0 : interpolation;
}

ZelStatus zelImgWarpPerspective_8u_c1(const uint8_t* src, ZelSize src_size, int src_step, ZelRect src_roi,
                                      uint8_t* dst, int dst_step, ZelRect dst_roi, const double coeffs[3][3],
                                      int interpolation) {
    return zelImgWarpPerspectiveBody({src, src_size, src_step, src_roi}, {dst, dst_step, dst_roi},
                                     zelWarp8u | zelWarpC1, coeffs, offered(interpolation));
}
ZelStatus zelImgWarpAffine_8u_c1(const uint8_t* src, ZelSize src_size, int src_step, ZelRect src_roi,
                                 uint8_t* dst, int dst_step, ZelRect dst_roi, const double coeffs[2][3],
                                 int interpolation) {
    return zelImgWarpAffineBody({src, src_size, src_step, src_roi}, {dst, dst_step, dst_roi},
                                zelWarp8u | zelWarpC1, coeffs, offered(interpolation));
}
ZelStatus zelImgWarpPerspectiveQuad_8u_c1(const uint8_t* src, ZelSize src_size, int src_step, ZelRect src_roi,
                                          const double src_quad[4][2], uint8_t* dst, int dst_step,
                                          ZelRect dst_roi, const double dst_quad[4][2], int interpolation) {
    return zelImgWarpPerspectiveQuadBody({src, src_size, src_step, src_roi}, src_quad,
                                         {dst, dst_step, dst_roi}, dst_quad, zelWarp8u | zelWarpC1,
                                         offered(interpolation));
}
ZelStatus zelImgWarpAffineQuad_8u_c1(const uint8_t* src, ZelSize src_size, int src_step, ZelRect src_roi,
                                     const double src_quad[4][2], uint8_t* dst, int dst_step, ZelRect dst_roi,
                                     const double dst_quad[4][2], int interpolation) {
    return zelImgWarpAffineQuadBody({src, src_size, src_step, src_roi}, src_quad, {dst, dst_step, dst_roi},
                                    dst_quad, zelWarp8u | zelWarpC1, offered(interpolation));
}
