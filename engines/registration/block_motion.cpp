#include "engines/registration/block_motion.h"

#include <algorithm>

#include "core/vector_code.h"
#include "engines/registration/block_motion.clh"
#include "platform/parallel.h"

ZelSize blocks_of_plane(ZelSize plane) {
    return {(plane.width + block_side - 1) / block_side, (plane.height + block_side - 1) / block_side};
}

// Beyond the edges, the plane repeats them.
static void copy_part(Plane<const uint8_t> plane, int left, int top, ZelSize size, uint8_t* to) {
    const bool inside = left >= 0 && left + size.width <= plane.width;
    for (int y = 0; y < size.height; ++y, to += size.width) {
        const uint8_t* const row = plane.nearest_row(top + y);
        if (inside)
            std::copy_n(row + left, size.width, to);
        else
            for (int x = 0; x < size.width; ++x) to[x] = row[std::clamp(left + x, 0, plane.width - 1)];
    }
}

VECTOR_CODE static BlockVector find_block(Plane<const uint8_t> plane, Plane<const uint8_t> other, int left,
                                          int top, BlockVector prediction) {
    const int dx = whole_sample(prediction.x), dy = whole_sample(prediction.y);
    uint8_t block[block_samples], vicinity[vicinity_width * vicinity_height];
    copy_part(plane, left, top, {block_side, block_side}, block);
    copy_part(other, left + dx - reach_across - 1, top + dy - reach_down - 1,
              {vicinity_width, vicinity_height}, vicinity);

    uint64_t best = UINT64_MAX;
    for (int column = 0; column < columns_tried; ++column) {
        uint8_t samples[(block_side + rows_tried - 1) * block_side];   // without gaps: far better vector code
        copy_part({vicinity, vicinity_width, vicinity_height, vicinity_width}, column + 1, 1,
                  {block_side, block_side + rows_tried - 1}, samples);
        for (int row = 0; row < rows_tried; ++row) {
            const uint8_t* const from = samples + row * block_side;
            uint32_t difference = 0;
            for (int i = 0; i < block_samples; ++i) difference += std::abs(block[i] - from[i]);
            best = std::min(best, rank_of(difference, column, row));
        }
    }
    Match match = match_of(best);
    for (const int step : {2, 1}) {
        int differences[8];
        for (int i = 0; i < 8; ++i)
            differences[i] = difference_at(block, vicinity, beside(match, step, i), 0, 1);
        match = better(match, step, differences);
    }
    return vector_of(match, dx, dy);
}

void find_blocks(Plane<const uint8_t> plane, Plane<const uint8_t> other,
                 std::span<const BlockVector> predictions, std::span<BlockVector> found) {
    const int across = blocks_of_plane(plane.size()).width;
    parallel_for(static_cast<int>(found.size()), [&](int i) {
        found[i] = find_block(plane, other, i % across * block_side, i / across * block_side, predictions[i]);
    });
}
