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

// Takes (x, y, 1) to a multiple of (X, Y, 1); row by row.
struct Transform {
    double c[9];

    Point operator()(double x, double y) const;
    Transform adjugate() const;   // the way back, but for a factor
};
Transform operator*(const Transform& a, const Transform& b);

Quad mapped(const Transform& transform, ZelRect rect);
Transform between(const Quad& from, const Quad& to);

// Whether all turns go the same way. Vertices that are no numbers make none.
bool is_convex(const Quad& quad);

// Rectangles here include their last column and row.
struct Bounds {
    double left, top, right, bottom;

    bool contains(Point p) const { return p.x >= left && p.x <= right && p.y >= top && p.y <= bottom; }
};
Bounds bounds_of(ZelRect rect);
Bounds bounds_of(const Quad& quad);

// The columns whose pixels lie inside a convex quadrangle, in a row; first > last if there are none.
struct Span {
    int first, last;
};
Span span_of(const Quad& quad, int row, int first_column, int last_column);
}
