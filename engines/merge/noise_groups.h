// What noise makes blocks of two frames differ by. It depends on the light, so the blocks are grouped by
// that.
#pragma once
#include <algorithm>
#include <cmath>
#include <vector>

#include "zel/core/types.h"

struct BlockDifference {
    float luma, difference;
};

// Calls body(x, y) for some hundred blocks from all over a picture, or for all if it has few.
template <class Body> void for_some_blocks(ZelSize blocks, const Body& body) {
    const int apart = 1 + static_cast<int>(std::sqrt(blocks.width * blocks.height / 1024.0));
    for (int y = 0; y < blocks.height; y += apart)
        for (int x = 0; x < blocks.width; x += apart) body(x, y);
}

// 8 groups from dark to bright: the luma from which each one counts, and the difference that one in `share`
// of its blocks doesn't reach. Nothing if there are hardly any blocks.
inline std::vector<BlockDifference> noise_groups(std::vector<BlockDifference> blocks, int share) {
    constexpr size_t count = 8;
    std::vector<BlockDifference> groups;
    std::ranges::stable_sort(blocks, {}, &BlockDifference::luma);
    for (size_t i = 0; i < count && blocks.size() >= count; ++i) {
        const auto begin = blocks.begin() + blocks.size() * i / count,
                   end = blocks.begin() + blocks.size() * (i + 1) / count;
        const float luma = i ? begin->luma : 0;
        const auto wanted = begin + (end - begin) / share;
        std::ranges::nth_element(begin, wanted, end, {}, &BlockDifference::difference);
        groups.push_back({luma, wanted->difference});
    }
    return groups;
}
