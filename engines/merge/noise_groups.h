// What noise makes blocks of two frames differ by. It depends on the light, so the blocks are grouped by
// that.
#pragma once
#include <algorithm>
#include <vector>

struct BlockDifference {
    float luma, difference;
};

// 8 groups from dark to bright: the luma from which each one counts, and the difference that one in `share`
// of its blocks doesn't reach. Nothing if there are hardly any blocks; some hundred are enough.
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
