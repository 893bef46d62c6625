#include "engines/registration/pyramid.h"

#include <algorithm>

#include "core/error.h"
#include "platform/parallel.h"

void ko_qv_downscale_2x(Plane<const uint8_t> src, Plane<uint8_t> dst) {
    parallel_for(dst.height, [&](int y) {
        // Beside the edge, the two samples that are there.
        const uint8_t *const above = src.row(std::max(2 * y - 1, 0)), *const row = src.row(2 * y),
                             *const below = src.row(std::min(2 * y + 1, src.height - 1));
        const auto across = [](const uint8_t* r, int x) {
            return (r[2 * x - 1] + 2 * r[2 * x] + r[2 * x + 1]) >> 2;
        };
        const auto at_edge = [&](const uint8_t* r) { return (r[0] + r[std::min(1, src.width - 1)]) >> 1; };
        uint8_t* const to = dst.row(y);
        if (y == 0) {
            for (int x = 1; x < dst.width; ++x) to[x] = (across(row, x) + across(below, x)) >> 1;
            to[0] = (at_edge(row) + at_edge(below)) >> 1;
        } else {
            for (int x = 1; x < dst.width; ++x)
                to[x] = (across(above, x) + 2 * across(row, x) + across(below, x)) >> 2;
            to[0] = (at_edge(above) + 2 * at_edge(row) + at_edge(below)) >> 2;
        }
    });
}

Pyramid::Pyramid(Plane<const uint8_t> picture, int levels) : picture_(picture) {
    require(levels >= 1 && levels <= 16, "Invalid argument - 'depth'.");
    for (int i = 1; i < levels; ++i) {
        const Plane<const uint8_t> larger = level(i - 1);
        smaller_.emplace_back(ZelSize{larger.width / 2, larger.height / 2});
        ko_qv_downscale_2x(larger, smaller_.back());
    }
}
