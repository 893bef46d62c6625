#include "engines/registration/motion_search.h"

#include "core/numbers.h"
#include "engines/registration/block_motion.clh"

ZelSize size_of_level(ZelSize frame, int level) {
    for (; level > 1; --level) frame = {(frame.width + 1) / 2, (frame.height + 1) / 2};
    return frame;
}

std::vector<BlockVector> predicted(const std::vector<BlockVector>& coarser, ZelSize coarser_blocks,
                                   ZelSize blocks) {
    const auto at = [&](int column, int row) {
        return coarser[std::clamp(row, 0, coarser_blocks.height - 1) * coarser_blocks.width +
                       std::clamp(column, 0, coarser_blocks.width - 1)];
    };
    // Vectors are interpolated bilinearly, and doubled with the size.
    const auto between = [](int nearest, int beside, int above_or_below, int farthest) {
        return static_cast<int16_t>(rounded<3>(9 * nearest + 3 * beside + 3 * above_or_below + farthest));
    };
    std::vector<BlockVector> vectors;
    for (int y = 0; y < blocks.height; ++y)
        for (int x = 0; x < blocks.width; ++x) {
            const int column = x / 2, row = y / 2, next_column = column + (x % 2 ? 1 : -1),
                      next_row = row + (y % 2 ? 1 : -1);
            const BlockVector a = at(column, row), b = at(next_column, row), c = at(column, next_row),
                              d = at(next_column, next_row);
            vectors.push_back({between(a.x, b.x, c.x, d.x), between(a.y, b.y, c.y, d.y)});
        }
    return vectors;
}

void return_strays(const std::vector<BlockVector>& predictions, std::vector<BlockVector>& vectors) {
    for (size_t i = 0; i < vectors.size(); ++i) {
        BlockVector& vector = vectors[i];
        const auto [x, y] = predictions[i];
        if (std::abs(vector.x - x) > 4 * reach_across) vector.x = x;
        if (std::abs(vector.y - y) > 4 * reach_down) vector.y = y;
    }
}

MotionSearch::MotionSearch(ZelSize frame)
    : frame_(frame), blocks_(blocks_of_plane(size_of_level(frame, finest_level))), memory_(blocks_) {}

HalfPixels MotionSearch::find(VideoPyramids& pair, const MotionTuning& tuning) {
    if (std::min(blocks_.width, blocks_.height) < 3) return {0, 0};   // there are no inner blocks
    memory_.follow(last_);

    std::vector<BlockVector> vectors;
    ZelSize coarser{};
    for (int level = tuning.pyr_high; level >= finest_level; --level) {
        const ZelSize blocks = blocks_of_plane(size_of_level(frame_, level));
        const std::vector<BlockVector> predictions =
            vectors.empty() ? std::vector<BlockVector>(blocks.width * blocks.height)
                            : predicted(vectors, coarser, blocks);
        vectors.resize(predictions.size());
        pair.find_blocks(level, predictions, vectors);
        return_strays(predictions, vectors);
        coarser = blocks;
    }

    const Votes votes =
        weigh_votes(pair.long_level(finest_level + 4), pair.long_level(finest_level + 2), memory_, tuning);
    const Vote vote = count_votes(vectors, votes, tuning, was_clear_);
    for_inner_blocks(blocks_, [&](int x, int y) {
        const auto [dx, dy] = vectors[y * blocks_.width + x];
        memory_.agreed->row(y)[x] =
            std::abs(vote.motion.x - dx) < vote.range_x && std::abs(vote.motion.y - dy) < vote.range_y;
    });
    was_clear_ = vote.is_clear;
    return last_ = vote.motion;
}
