#include <algorithm>
#include <cmath>
#include <cstring>

#include "zel/warp/geometry.h"
#include "zel/warp/linear.h"
#include "zel/warp/operations.h"

using namespace zel;

namespace {
struct Source {
    const uint8_t* data;
    ZelSize size;
    int64_t step;
    ZelRect roi;
};
struct Destination {
    uint8_t* data;
    int64_t step;
    ZelRect roi;
};

enum class Kind { affine, perspective };

bool is_region(ZelRect r) { return r.x >= 0 && r.y >= 0 && r.width > 0 && r.height > 0; }

// What all warps check first, and in this order. Small sources allow simpler interpolations only.
ZelStatus open(Source& src, const Destination& dst, Kind kind, int& interpolation) {
    if (!src.data || !dst.data) return zelStsNullPtrErr;
    if (src.size.width < 1 || src.size.height < 1 || !is_region(src.roi) || !is_region(dst.roi))
        return zelStsSizeErr;
    if (kind == Kind::perspective && (src.step < 1 || dst.step < 1)) return zelStsStepErr;
    interpolation &= ~zelInterSmoothEdge;
    if (interpolation != zelInterNearest && interpolation != zelInterLinear && interpolation != zelInterCubic)
        return zelStsInterpolationErr;
    const int side = std::min(src.size.width, src.size.height);
    if (side < 4) interpolation = std::min<int>(interpolation, side == 1 ? zelInterNearest : zelInterLinear);
    return zelStsNoErr;
}

// Leaves of the source region what lies in the source; nothing may be left.
bool clip(Source& src) {
    src.roi.width = std::min(src.roi.width, src.size.width - src.roi.x);
    src.roi.height = std::min(src.roi.height, src.size.height - src.roi.y);
    return src.roi.width > 0 && src.roi.height > 0;
}

int nearest(double position, int last, Kind kind) {
    const double within = std::min(std::max(0.0, position), double(last));   // NaN becomes 0
    if (kind == Kind::perspective && zelDispatchLevel > zelCpuLevelPortable)
        return static_cast<int>(std::nearbyint(static_cast<float>(within)));
    return static_cast<int>(within + 0.5);
}

void sample_nearest(const Source& src, const Transform& back, Kind kind, int x, int y, uint8_t* dst,
                    int count) {
    for (int i = 0; i < count; ++i) {
        const Point at = back(x + i, y);
        dst[i] = src.data[nearest(at.y, src.size.height - 1, kind) * src.step +
                          nearest(at.x, src.size.width - 1, kind)];
    }
}

// Writes the pixels of the destination region that lie inside `shape`, if there is one, and whose source lies
// in the source region, if that is to be tested. `back` takes a pixel to its source.
ZelStatus fill(const Source& src, const Destination& dst, const Transform& back, Kind kind, int interpolation,
               const Quad* shape, bool test_region) {
    const Bounds region = bounds_of(src.roi);
    const ZelWarpSource whole{src.data, src.step, src.size.width - 1, src.size.height - 1};
    const int last_column = dst.roi.x + (dst.roi.width - 1);
    const auto sample = [&](int x, int y, uint8_t* out, int count) {
        if (interpolation == zelInterNearest)
            sample_nearest(src, back, kind, x, y, out, count);
        else if (kind == Kind::affine)
            zelWarpLinearAffine_8u(whole, back.c, x, y, out, count);
        else
            zelWarpLinearPerspective_8u(whole, back.c, x, y, out, count);
    };

    bool written = false;
    for (int64_t y = dst.roi.y; y < int64_t{dst.roi.y} + dst.roi.height; ++y) {
        const int row_number = static_cast<int>(y);
        const Span span =
            shape ? span_of(*shape, row_number, dst.roi.x, last_column) : Span{dst.roi.x, last_column};
        uint8_t* const row = dst.data + y * dst.step;
        if (!test_region) {
            if (span.first <= span.last)
                sample(span.first, row_number, row + span.first, span.last - span.first + 1);
            written |= span.first <= span.last;
            continue;
        }
        constexpr int run = 256;
        for (int64_t x = span.first; x <= span.last; x += run) {
            uint8_t pixels[run];
            const int count = static_cast<int>(std::min<int64_t>(run, span.last - x + 1));
            sample(static_cast<int>(x), row_number, pixels, count);
            for (int i = 0; i < count; ++i)
                if (region.contains(back(double(x + i), row_number))) row[x + i] = pixels[i], written = true;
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

ZelStatus zelImgWarpPerspective_8u_c1(const uint8_t* src_data, ZelSize src_size, int src_step,
                                      ZelRect src_roi, uint8_t* dst_data, int dst_step, ZelRect dst_roi,
                                      const double coeffs[3][3], int interpolation) {
    Source src{src_data, src_size, src_step, src_roi};
    const Destination dst{dst_data, dst_step, dst_roi};
    if (src_data && dst_data && !coeffs) return zelStsNullPtrErr;
    if (const ZelStatus wrong = open(src, dst, Kind::perspective, interpolation)) return wrong;
    const Transform back = perspective(coeffs);
    const double* const c = back.c;
    const bool has_area =
        is_regular(c) || c[6] * (c[1] * c[5] - c[2] * c[4]) - c[7] * (c[0] * c[5] - c[2] * c[3]) >= 1e-10;
    const bool finite = std::all_of(c, c + 9, [](double value) { return std::isfinite(value); });
    if (!finite || !has_area || std::abs(c[8]) <= 1e-200) return zelStsCoeffErr;
    if (!clip(src)) return zelStsWrongIntersectROI;

    const Quad shape = mapped(back.adjugate(), src.roi);
    if (is_convex(shape)) return fill(src, dst, back, Kind::perspective, interpolation, &shape, false);
    // The source region reaches across the horizon: no shape says which pixels it covers.
    return fill(src, dst, back, Kind::perspective, interpolation, nullptr, true);
}

ZelStatus zelImgWarpAffine_8u_c1(const uint8_t* src_data, ZelSize src_size, int src_step, ZelRect src_roi,
                                 uint8_t* dst_data, int dst_step, ZelRect dst_roi, const double coeffs[2][3],
                                 int interpolation) {
    Source src{src_data, src_size, src_step, src_roi};
    const Destination dst{dst_data, dst_step, dst_roi};
    if (src_data && dst_data && !coeffs) return zelStsNullPtrErr;
    if (const ZelStatus wrong = open(src, dst, Kind::affine, interpolation)) return wrong;
    const Transform back = affine(coeffs);
    if (!is_regular(back.c)) return zelStsCoeffErr;
    if (!clip(src)) return zelStsWrongIntersectROI;
    const Quad shape = mapped(back.adjugate(), src.roi);
    if (!is_convex(shape)) return zelStsCoeffErr;
    return fill(src, dst, back, Kind::affine, interpolation, &shape, false);
}

static ZelStatus warp_quad(Source src, const Destination& dst, const double src_vertices[4][2],
                           const double dst_vertices[4][2], Kind kind, int interpolation) {
    if (src.data && dst.data && (!src_vertices || !dst_vertices)) return zelStsNullPtrErr;
    if (const ZelStatus wrong = open(src, dst, kind, interpolation)) return wrong;
    const Quad from = quad_of(src_vertices);
    Quad to = quad_of(dst_vertices);
    if (!is_convex(from) || !is_convex(to)) return zelStsQuadErr;

    ZelStatus done = zelStsNoErr;
    Transform back;
    if (kind == Kind::perspective) {
        back = between(to, from);
    } else {
        // Three vertices make an affine transform, of which both quadrangles are parallelograms.
        const auto parallelogram = [](const Quad& q) {
            Quad whole = q;
            whole.vertex[3] = {q.vertex[0].x + q.vertex[2].x - q.vertex[1].x,
                               q.vertex[0].y + q.vertex[2].y - q.vertex[1].y};
            return whole;
        };
        back = between(parallelogram(to), parallelogram(from));
        for (double& value : back.c) value /= back.c[8];   // the last one comes last
        const Point fourth =
            between(parallelogram(from), parallelogram(to))(from.vertex[3].x, from.vertex[3].y);
        const auto agree = [](double v, double t) {
            return std::abs(std::abs(v) > 1e-200 ? (v - t) / v : t) <= 1e-10;
        };
        if (!agree(fourth.x, to.vertex[3].x) || !agree(fourth.y, to.vertex[3].y))
            done = zelStsAffineQuadChanged;
        to.vertex[3] = fourth;
    }
    if (!clip(src)) return zelStsWrongIntersectROI;
    const Bounds region = bounds_of(src.roi);
    const bool inside =
        std::all_of(from.vertex, from.vertex + 4, [&](Point p) { return region.contains(p); });
    const ZelStatus status = fill(src, dst, back, kind, interpolation, &to, !inside);
    return status ? status : done;
}

ZelStatus zelImgWarpPerspectiveQuad_8u_c1(const uint8_t* src, ZelSize src_size, int src_step, ZelRect src_roi,
                                          const double src_quad[4][2], uint8_t* dst, int dst_step,
                                          ZelRect dst_roi, const double dst_quad[4][2], int interpolation) {
    return warp_quad({src, src_size, src_step, src_roi}, {dst, dst_step, dst_roi}, src_quad, dst_quad,
                     Kind::perspective, interpolation);
}
ZelStatus zelImgWarpAffineQuad_8u_c1(const uint8_t* src, ZelSize src_size, int src_step, ZelRect src_roi,
                                     const double src_quad[4][2], uint8_t* dst, int dst_step, ZelRect dst_roi,
                                     const double dst_quad[4][2], int interpolation) {
    return warp_quad({src, src_size, src_step, src_roi}, {dst, dst_step, dst_roi}, src_quad, dst_quad,
                     Kind::affine, interpolation);
}
