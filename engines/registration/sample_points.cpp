#include "engines/registration/sample_points.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "platform/parallel.h"

static std::vector<zel::Point> clipped(std::vector<zel::Point> polygon, const zel::Bounds& bounds) {
    const struct {
        double zel::Point::*axis;
        double limit, sign;
    } sides[] = {{&zel::Point::x, bounds.left, 1},
                 {&zel::Point::x, bounds.right, -1},
                 {&zel::Point::y, bounds.top, 1},
                 {&zel::Point::y, bounds.bottom, -1}};
    for (const auto& side : sides) {
        std::vector<zel::Point> kept;
        const auto inside = [&](zel::Point p) { return (p.*side.axis - side.limit) * side.sign; };
        for (size_t i = 0; i < polygon.size(); ++i) {
            const zel::Point a = polygon[i], b = polygon[(i + 1) % polygon.size()];
            const double da = inside(a), db = inside(b);
            if (da >= 0) kept.push_back(a);
            if ((da > 0 && db < 0) || (da < 0 && db > 0))
                kept.push_back({a.x + (b.x - a.x) * da / (da - db), a.y + (b.y - a.y) * da / (da - db)});
        }
        polygon = std::move(kept);
    }
    return polygon;
}

// How steep a picture is at a sample
static int slope(const uint8_t* at, int64_t stride) {
    const uint8_t *const above = at - stride, *const below = at + stride;
    const int across = above[1] - above[-1] + at[1] - at[-1] + below[1] - below[-1];
    const int down = below[-1] - above[-1] + below[0] - above[0] + below[1] - above[1];
    return std::abs(across) + std::abs(down);
}

// The steepest of the samples that count in a square, `gap` apart; none if no sample counts.
// Inlined into the loop over squares, it runs out of registers.
[[gnu::noinline]] static std::optional<zel::Point> steepest(Plane<const uint8_t> picture, ZelRect square,
                                                            int gap, SampleRange range) {
    std::optional<zel::Point> best;
    int most = -1;
    for (int y = square.y; y < square.y + square.height; y += gap)
        for (int x = square.x; x < square.x + square.width; x += gap) {
            const uint8_t* const at = picture.row(y) + x;
            const int found = range.contains(*at) ? slope(at, picture.stride) : -1;
            if (found > most) most = found, best = zel::Point{double(x), double(y)};
        }
    return best;
}

std::vector<zel::Point> grid_points(Plane<const uint8_t> reference, const Motion& motion, int wanted,
                                    SampleRange range) {
    const ZelRect frame{0, 0, reference.width, reference.height};
    const zel::Quad seen = zel::mapped(motion.adjugate(), frame);
    const std::vector<zel::Point> overlap = clipped({seen.vertex, seen.vertex + 4}, zel::bounds_of(frame));
    double area = 0, left = reference.width, right = 0, top = reference.height, bottom = 0;
    for (size_t i = 0; i < overlap.size(); ++i) {
        const zel::Point a = overlap[i], b = overlap[(i + 1) % overlap.size()];
        area += (a.x * b.y - b.x * a.y) / 2;
        left = std::min(left, a.x), right = std::max(right, a.x);
        top = std::min(top, a.y), bottom = std::max(bottom, a.y);
    }
    const int first_x = std::max(int(left), 2) + 1, first_y = std::max(int(top), 2) + 1;
    const int end_x = std::min(int(right), reference.width - 2) - 1;
    const int end_y = std::min(int(bottom), reference.height - 2) - 1;
    const int side = std::max(1, static_cast<int>(std::sqrt(std::abs(area) / wanted)));
    const int gap = (side + 7) / 8;   // of the samples that are looked at
    const int columns = (std::max(end_x - first_x, 0) + side - 1) / side,
              rows = (std::max(end_y - first_y, 0) + side - 1) / side;
    std::vector<std::optional<zel::Point>> found(columns * rows);
    parallel_for(rows, [&](int row) {
        const int y = first_y + row * side, height = std::min(side, end_y - y);
        for (int column = 0; column < columns; ++column) {
            const int x = first_x + column * side, width = std::min(side, end_x - x);
            found[row * columns + column] = steepest(reference, {x, y, width, height}, gap, range);
        }
    });
    std::vector<zel::Point> points;
    for (const auto& point : found)
        if (point) points.push_back(*point);
    return points;
}
