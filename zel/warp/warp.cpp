#include "zel/warp/warp.h"

#include "zel/warp/operations.h"
#include "zel/warp/sampler.h"
#include "zel/warp/smooth_edge.h"

using namespace zel;

namespace {
enum class Kind { affine, perspective };

bool is_region(ZelRect r) { return r.x >= 0 && r.y >= 0 && r.width > 0 && r.height > 0; }

// What all warps check first, and in this order. Small sources allow simpler interpolations only.
ZelStatus open(const WarpSource& src, const WarpDestination& dst, const void* quad_or_coeffs, Kind kind,
               int layout_code, int& interpolation) {
    if (!src.data || !dst.data || !quad_or_coeffs) return zelStsNullPtrErr;
    if (src.size.width < 1 || src.size.height < 1 || !is_region(src.roi) || !is_region(dst.roi))
        return zelStsSizeErr;
    if (kind == Kind::perspective && (src.step < 1 || dst.step < 1)) return zelStsStepErr;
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

Sampler sampler_of(const WarpSource& src, const WarpDestination& dst, int layout_code,
                   const Transform& to_source, Kind kind, int interpolation) {
    return {{src.data, src.step, layout_code},
            src.size,
            {dst.data, dst.step, layout_code},
            layout_code,
            to_source,
            kind == Kind::affine,
            interpolation};
}

// Writes the pixels of the region that lie inside `shape` and whose source lies inside `source_region`, as
// far as these are given.
ZelStatus fill(const Sampler& sampler, ZelRect region, const Quad* shape, const Bounds* source_region) {
    Bounds rows = bounds_of(region);
    if (shape) {
        rows.top = std::max(rows.top, std::ceil(bounds_of(*shape).top));
        rows.bottom = std::min(rows.bottom, std::floor(bounds_of(*shape).bottom));
    }
    const int last_column = static_cast<int>(std::min<double>(rows.right, INT32_MAX));
    bool written = false;
    const auto write = [&](Span columns, int y) {
        if (columns.first > columns.last) return;
        sampler.write(columns.first, y, columns.last - columns.first + 1);
        written = true;
    };
    for (double row = rows.top; row <= std::min<double>(rows.bottom, INT32_MAX); ++row) {
        const int y = static_cast<int>(row);
        const Span columns = shape ? span_of(*shape, y, region.x, last_column) : Span{region.x, last_column};
        if (source_region) {
            const RowTransform to_source(sampler.to_source.c, y);
            for (int side : {1, -1}) write(span_into(*source_region, to_source, side, columns), y);
        } else {
            write(columns, y);
        }
    }
    return written ? zelStsNoErr : zelStsWrongIntersectQuad;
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

ZelStatus zelImgWarpPerspectiveBody(WarpSource src, const WarpDestination& dst, int layout_code,
                                    const double coeffs[3][3], int interpolation) {
    if (const ZelStatus wrong = open(src, dst, coeffs, Kind::perspective, layout_code, interpolation))
        return wrong;
    const Transform to_source = perspective(coeffs);
    const double* const c = to_source.c;
    const bool has_area =
        is_regular(c) || c[6] * (c[1] * c[5] - c[2] * c[4]) - c[7] * (c[0] * c[5] - c[2] * c[3]) >= 1e-10;
    const bool finite = std::all_of(c, c + 9, [](double value) { return std::isfinite(value); });
    if (!finite || !has_area || std::abs(c[8]) <= 1e-200) return zelStsCoeffErr;
    if (!clip(src)) return zelStsWrongIntersectROI;

    const Sampler sampler = sampler_of(src, dst, layout_code, to_source, Kind::perspective, interpolation);
    const Quad shape = mapped(to_source.adjugate(), src.roi);
    if (is_convex(shape)) return fill(sampler, dst.roi, &shape, nullptr);
    // The source region reaches across the horizon: no shape says which pixels it covers.
    const Bounds region = bounds_of(src.roi);
    return fill(sampler, dst.roi, nullptr, &region);
}

ZelStatus zelImgWarpAffineBody(WarpSource src, const WarpDestination& dst, int layout_code,
                               const double coeffs[2][3], int interpolation) {
    if (const ZelStatus wrong = open(src, dst, coeffs, Kind::affine, layout_code, interpolation))
        return wrong;
    const Transform to_source = affine(coeffs);
    if (!is_regular(to_source.c)) return zelStsCoeffErr;
    if (!clip(src)) return zelStsWrongIntersectROI;
    const Quad shape = mapped(to_source.adjugate(), src.roi);
    if (!is_convex(shape)) return zelStsCoeffErr;
    return fill(sampler_of(src, dst, layout_code, to_source, Kind::affine, interpolation), dst.roi, &shape,
                nullptr);
}

static ZelStatus warp_quad(WarpSource src, const double src_vertices[4][2], const WarpDestination& dst,
                           const double dst_vertices[4][2], Kind kind, int layout_code, int interpolation) {
    const bool smooth = interpolation & zelInterSmoothEdge;
    if (const ZelStatus wrong = open(src, dst, src_vertices && dst_vertices ? src_vertices : nullptr, kind,
                                     layout_code, interpolation))
        return wrong;
    const Quad from = quad_of(src_vertices);
    Quad to = quad_of(dst_vertices);
    if (!is_convex(from) || !is_convex(to)) return zelStsQuadErr;

    ZelStatus done = zelStsNoErr;
    if (kind == Kind::affine) {
        const Point fourth = affine_between(from, to)(from.vertex[3].x, from.vertex[3].y);
        const auto agree = [](double a, double b) {
            return std::abs(a - b) <= 1e-10 * std::max(std::abs(a), 1.0);
        };
        if (!agree(fourth.x, to.vertex[3].x) || !agree(fourth.y, to.vertex[3].y)) {
            done = zelStsAffineQuadChanged;
            to.vertex[3] = fourth;   // else left as it is, or rounding would make gaps between tiles
        }
    }
    if (!clip(src)) return zelStsWrongIntersectROI;
    const Bounds region = bounds_of(src.roi);
    const bool inside =
        std::all_of(from.vertex, from.vertex + 4, [&](Point p) { return region.contains(p); });
    const Sampler sampler =
        sampler_of(src, dst, layout_code, kind == Kind::affine ? affine_between(to, from) : between(to, from),
                   kind, interpolation);
    if (const ZelStatus nothing = fill(sampler, dst.roi, &to, inside ? nullptr : &region)) return nothing;
    if (smooth && inside) zelImgWarpSmoothEdge(sampler.dst, layout_code, to, dst.roi);
    return done;
}
ZelStatus zelImgWarpPerspectiveQuadBody(WarpSource src, const double src_quad[4][2],
                                        const WarpDestination& dst, const double dst_quad[4][2],
                                        int layout_code, int interpolation) {
    return warp_quad(src, src_quad, dst, dst_quad, Kind::perspective, layout_code, interpolation);
}
ZelStatus zelImgWarpAffineQuadBody(WarpSource src, const double src_quad[4][2], const WarpDestination& dst,
                                   const double dst_quad[4][2], int layout_code, int interpolation) {
    return warp_quad(src, src_quad, dst, dst_quad, Kind::affine, layout_code, interpolation);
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
