#include "zel/warp/geometry.h"

#include <algorithm>
#include <cmath>

namespace zel {

Point Transform::operator()(double x, double y) const {
    const double w = c[6] * x + c[7] * y + c[8];
    return {(c[0] * x + c[1] * y + c[2]) / w, (c[3] * x + c[4] * y + c[5]) / w};
}

Transform Transform::adjugate() const {
    const auto minor = [this](int a, int b, int d, int e) { return c[a] * c[e] - c[b] * c[d]; };
    return {minor(4, 5, 7, 8), minor(2, 1, 8, 7), minor(1, 2, 4, 5), minor(5, 3, 8, 6), minor(0, 2, 6, 8),
            minor(2, 0, 5, 3), minor(3, 4, 6, 7), minor(1, 0, 7, 6), minor(0, 1, 3, 4)};
}

Transform operator*(const Transform& a, const Transform& b) {
    Transform product{};
    for (int i = 0; i < 9; ++i)
        for (int k = 0; k < 3; ++k) product.c[i] += a.c[i / 3 * 3 + k] * b.c[k * 3 + i % 3];
    return product;
}

Quad mapped(const Transform& transform, ZelRect rect) {
    const Bounds b = bounds_of(rect);
    return {{transform(b.left, b.top), transform(b.right, b.top), transform(b.right, b.bottom),
             transform(b.left, b.bottom)}};
}

// From the corners (0, 0), (1, 0), (1, 1), (0, 1)
static Transform from_unit_square(const Quad& q) {
    const auto [p0, p1, p2, p3] = q.vertex;
    const double sx = (p2.x - p1.x) + (p0.x - p3.x), sy = (p2.y - p1.y) + (p0.y - p3.y);
    const double t = 1 / ((p3.x - p2.x) * (p2.y - p1.y) - (p2.x - p1.x) * (p3.y - p2.y));
    const double g = ((p3.y - p2.y) * sx - (p3.x - p2.x) * sy) * t;
    const double h = (sx * (p2.y - p1.y) - (p2.x - p1.x) * sy) * t;
    return {p1.x - p0.x + g * p1.x,
            p3.x - p0.x + h * p3.x,
            p0.x,
            p1.y - p0.y + g * p1.y,
            p3.y - p0.y + h * p3.y,
            p0.y,
            g,
            h,
            1};
}

Transform between(const Quad& from, const Quad& to) {
    return from_unit_square(to) * from_unit_square(from).adjugate();
}

Transform affine_between(const Quad& from, const Quad& to) {
    // From the corners (0, 0), (1, 0), (1, 1)
    const auto from_unit_square = [](const Quad& q) {
        const auto [p0, p1, p2, p3] = q.vertex;
        return Transform{p1.x - p0.x, p2.x - p1.x, p0.x, p1.y - p0.y, p2.y - p1.y, p0.y, 0, 0, 1};
    };
    Transform transform = from_unit_square(to) * from_unit_square(from).adjugate();
    for (double& c : transform.c) c /= transform.c[8];   // the last one comes last
    return transform;
}

// Above 0 if it goes clockwise
static double turn_at(const Quad& quad, int i) {
    const Point a = quad.vertex[(i + 3) % 4], b = quad.vertex[i], c = quad.vertex[(i + 1) % 4];
    return (b.x - a.x) * (c.y - b.y) - (b.y - a.y) * (c.x - b.x);
}

bool is_convex(const Quad& quad) {
    int left = 0, right = 0;
    for (int i = 0; i < 4; ++i) {
        left += turn_at(quad, i) < 0;
        right += turn_at(quad, i) > 0;
    }
    return std::max(left, right) == 4 && std::isfinite(bounds_of(quad).right - bounds_of(quad).left) &&
           std::isfinite(bounds_of(quad).bottom - bounds_of(quad).top);
}

bool is_clockwise(const Quad& convex) { return turn_at(convex, 0) > 0; }

Bounds bounds_of(ZelRect rect) {
    return {double(rect.x), double(rect.y), double(rect.x) + rect.width - 1,
            double(rect.y) + rect.height - 1};
}

Bounds bounds_of(const Quad& quad) {
    const auto [x, right] =
        std::minmax({quad.vertex[0].x, quad.vertex[1].x, quad.vertex[2].x, quad.vertex[3].x});
    const auto [y, bottom] =
        std::minmax({quad.vertex[0].y, quad.vertex[1].y, quad.vertex[2].y, quad.vertex[3].y});
    return {x, y, right, bottom};
}

Span span_of(const Quad& quad, int row, int first_column, int last_column) {
    double left = HUGE_VAL, right = -HUGE_VAL;
    const auto include = [&](double x) { left = std::min(left, x), right = std::max(right, x); };
    for (int i = 0; i < 4; ++i) {
        const Point a = quad.vertex[i], b = quad.vertex[(i + 1) % 4];
        if (std::abs(a.y - row) <= tolerance) include(a.x);
        if ((a.y < row) != (b.y < row)) include(a.x + (row - a.y) * (b.x - a.x) / (b.y - a.y));
    }
    left = std::max(std::ceil(left - tolerance), double(first_column));
    right = std::min(std::floor(right + tolerance), double(last_column));
    return left <= right ? Span{int(left), int(right)} : Span{0, -1};
}

Span span_into(Bounds region, const RowTransform& t, int side, Span columns) {
    double first = columns.first, last = columns.last;
    const auto require = [&](double slope, double start) {   // side * (slope * column + start) >= 0
        const double zero = -start / slope;
        if (side * slope > 0)
            first = std::max(first, std::ceil(zero));
        else if (side * slope < 0)
            last = std::min(last, std::floor(zero));
        else if (side * start < 0)
            last = -HUGE_VAL;
    };
    const double left = region.left - tolerance, right = region.right + tolerance,
                 top = region.top - tolerance, bottom = region.bottom + tolerance;
    require(t.x - left * t.w, t.x0 - left * t.w0);
    require(right * t.w - t.x, right * t.w0 - t.x0);
    require(t.y - top * t.w, t.y0 - top * t.w0);
    require(bottom * t.w - t.y, bottom * t.w0 - t.y0);
    return first <= last ? Span{int(first), int(last)} : Span{0, -1};
}
}
