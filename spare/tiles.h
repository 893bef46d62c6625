// Planes in tiles, which roi.h copies with a border
#pragma once
#include <algorithm>
#include <cmath>
#include <vector>

#include "zel/core/types.h"

// The largest square tile of at most `budget` / `divisor` samples with room for a margin; its side is a
// multiple of 64, or that of the plane. Margins that leave no room get the smallest tile.
inline ZelSize ko_qv_roi_tile_size(ZelSize plane, int margin, unsigned divisor = 1,
                                   unsigned budget = 262144) {
    const int side = std::max((static_cast<int>(std::sqrt(budget / divisor)) - margin) / 64 * 64, 64);
    return {std::min(plane.width, side), std::min(plane.height, side)};
}

// Row by row; the last ones may be smaller.
inline std::vector<ZelRect> ko_qv_roi_matrix(ZelSize plane, ZelSize tile) {
    std::vector<ZelRect> tiles;
    for (int y = 0; y < plane.height; y += tile.height)
        for (int x = 0; x < plane.width; x += tile.width)
            tiles.push_back(
                {x, y, std::min(tile.width, plane.width - x), std::min(tile.height, plane.height - y)});
    return tiles;
}
