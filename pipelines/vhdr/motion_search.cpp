#include "pipelines/vhdr/motion_search.h"

#include "core/numbers.h"

std::vector<BlockVector> predicted(const std::vector<BlockVector>& coarser, ZelSize coarser_blocks,
                                   ZelSize blocks) {
    std::vector<BlockVector> vectors;
    for (int y = 0; y < blocks.height; ++y)
        for (int x = 0; x < blocks.width; ++x) {
            int dx = 0, dy = 0;   // sums with weights of 16 together, for twice the size
            for (int i = 0; i < 4; ++i) {
                const bool beside = i % 2, above_or_below = i / 2;
                const int column = x / 2 + (beside ? x % 2 * 2 - 1 : 0),
                          row = y / 2 + (above_or_below ? y % 2 * 2 - 1 : 0);
                const BlockVector vector =
                    coarser[std::clamp(row, 0, coarser_blocks.height - 1) * coarser_blocks.width +
                            std::clamp(column, 0, coarser_blocks.width - 1)];
                const int weight = (beside ? 1 : 3) * (above_or_below ? 1 : 3);
                dx += weight * vector.x, dy += weight * vector.y;
            }
            vectors.push_back({static_cast<int16_t>(rounded<3>(dx)), static_cast<int16_t>(rounded<3>(dy))});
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

HalfPixels MotionSearch::find(VhdrComposition& pair, const MotionTuning& tuning) {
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
        weigh(pair.long_level(finest_level + 4), pair.long_level(finest_level + 2), memory_, tuning);
    const Vote vote =
        count(vectors, votes, tuning, was_clear_ ? tuning.motion_min_area_low : tuning.motion_min_area_high);
    for_inner_blocks(blocks_, [&](int x, int y) {
        const auto [dx, dy] = vectors[size_t{1} * y * blocks_.width + x];
        memory_.agreed->row(y)[x] =
            std::abs(vote.motion.x - dx) < vote.range_x && std::abs(vote.motion.y - dy) < vote.range_y;
    });
    was_clear_ = vote.is_clear;
    return last_ = vote.motion;
}
