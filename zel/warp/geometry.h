// Quadrangles and the ways between them.
#pragma once
#include "zel/core/types.h"

namespace zel {

struct Point {
    double x, y;
};
struct Quad {
    Point vertex[4];   // in order around it
};
inline constexpr double tolerance = 1e-7;   // how far rounding may move a side, in pixels

// Takes (x, y, 1) to a multiple of (X, Y, 1); row by row.
struct Transform {
    double c[9];

    Point operator()(double x, double y) const;
    Transform adjugate() const;   // the way back, but for a factor
};
Transform operator*(const Transform& a, const Transform& b);

Quad mapped(const Transform& transform, ZelRect rect);
Transform between(const Quad& from, const Quad& to);
Transform affine_between(const Quad& from, const Quad& to);   // by the first three vertices

// Whether all turns go the same way. Vertices that are no numbers make none.
bool is_convex(const Quad& quad);
bool is_clockwise(const Quad& convex);   // as seen on a picture, whose rows go down

// Rectangles here include their last column and row.
struct Bounds {
    double left, top, right, bottom;

    bool contains(Point p) const { return p.x >= left && p.x <= right && p.y >= top && p.y <= bottom; }
};
Bounds bounds_of(ZelRect rect);
Bounds bounds_of(const Quad& quad);

// A transform along one row. A position belongs to its pixel alone, wherever a run of pixels begins.
struct RowTransform {
    double x, x0, y, y0, w, w0;

    [[gnu::always_inline]] RowTransform(const double* c, double row)
        : x(c[0]), x0(c[1] * row + c[2]), y(c[3]), y0(c[4] * row + c[5]), w(c[6]), w0(c[7] * row + c[8]) {}

    template <bool affine = false> [[gnu::always_inline]] Point operator()(double column) const {
        const double part = affine ? 1 : 1 / (w * column + w0);
        return {(x * column + x0) * part, (y * column + y0) * part};
    }
};

// Columns of a row; first > last if there are none.
struct Span {
    int first, last;
};
// The columns whose pixels lie inside a convex quadrangle.
Span span_of(const Quad& quad, int row, int first_column, int last_column);
// Those that a transform takes into a region. The horizon may part them: `side` is 1 before it and -1 behind.
Span span_into(Bounds region, const RowTransform& transform, int side, Span columns);
}
