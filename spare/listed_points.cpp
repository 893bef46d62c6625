#include "spare/listed_points.h"

#include <algorithm>
#include <cmath>

// Places in a square of a grid, so that the first few spread over it
static std::vector<ZelPoint> places_in_square(int side) {
    if (side == 3) return {{0, 0}, {1, 1}, {2, 2}, {1, 2}, {2, 1}, {1, 0}, {0, 1}, {2, 0}, {0, 2}};
    std::vector<ZelPoint> places{{0, 0}};
    const auto add = [&](int x, int y) {
        const auto same = [&](ZelPoint p) { return p.x == x && p.y == y; };
        if (x < side && y < side && std::none_of(places.begin(), places.end(), same))
            places.push_back({x, y});
    };
    constexpr size_t enough = 10;
    for (int gap = side, half = side / 2; half > 0 && places.size() < enough; gap = half, half /= 2) {
        for (int y = half; y < side; y += gap)
            for (int x = half; x < side; x += gap) add(x, y);
        for (int y = half; y < side; y += gap)
            for (int x = half; x < side; x += gap)
                add(x, y - half), add(x + half, y), add(x, y + half), add(x - half, y);
    }
    places.resize(std::min(places.size(), enough));
    return places;
}

std::vector<zel::Point> listed_points(Plane<const uint8_t> picture, int wanted, SampleRange range) {
    constexpr size_t most = 1200;
    const int right = picture.width - 2, bottom = picture.height - 2;
    const double area = std::max(0, right - 2) * double(std::max(0, bottom - 2));
    const int side = std::max(1, static_cast<int>(std::sqrt(area / wanted) + 0.5));
    std::vector<zel::Point> points;
    bool first = true;   // it is completed
    for (const ZelPoint place : places_in_square(side)) {
        for (int y = place.y + 2; y < bottom; y += side)
            for (int x = place.x + 2; x < right; x += side) {
                if (points.size() >= (first ? most : size_t(wanted))) return points;
                if (range.contains(picture.row(y)[x])) points.push_back({double(x), double(y)});
            }
        first = false;
    }
    return points;
}
