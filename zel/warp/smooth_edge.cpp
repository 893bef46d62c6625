#include "zel/warp/smooth_edge.h"

using namespace zel;

void zelImgWarpSmoothEdge(void* data, int step, int layout_code, const Quad& quad, ZelRect region) {
    const Channels<uint8_t> dst(data, step, layout_code);
    const Bounds bounds = bounds_of(region);
    const bool clockwise = is_clockwise(quad);
    const int channels = (layout_code & 7) == zelWarpAC4 ? 4 : dst.count;
    for (int i = 0; i < 4; ++i) {
        Point a = quad.vertex[i], b = quad.vertex[(i + 1) % 4];
        if (a.x == b.x || a.y == b.y) continue;
        // Steep sides are followed row by row, as flat ones of the transposed picture.
        const bool steep = std::abs(b.x - a.x) < std::abs(b.y - a.y);
        Bounds within = bounds;
        if (steep) {
            std::swap(a.x, a.y), std::swap(b.x, b.y);
            std::swap(within.left, within.top), std::swap(within.right, within.bottom);
        }
        const bool outside_is_below = (b.x > a.x) == (clockwise == steep);
        const double slope = (b.y - a.y) / (b.x - a.x);
        const double last = std::min(std::floor(std::max(a.x, b.x)), within.right);
        for (double x = std::max(std::ceil(std::min(a.x, b.x)), within.left); x <= last; ++x) {
            const double y = (x - a.x) * slope + a.y, above = std::floor(y), below = std::ceil(y);
            if (std::min(y - above, below - y) <= tolerance) continue;   // It runs through a pixel.
            if (!(above >= within.top && below <= within.bottom)) continue;
            const double outer = outside_is_below ? below : above, inner = above + below - outer;
            with_sample_type(layout_code, [&](auto sample) {
                using T = decltype(sample);
                for (int k = 0; k < channels; ++k) {
                    const auto at = [&](double across) {
                        const auto p = static_cast<int64_t>(x), q = static_cast<int64_t>(across);
                        return steep ? dst.at<T>(k, q, p) : dst.at<T>(k, p, q);
                    };
                    *at(outer) =
                        rounded_away<T>(*at(outer) * std::abs(y - outer) + *at(inner) * std::abs(y - inner));
                }
            });
        }
    }
}
