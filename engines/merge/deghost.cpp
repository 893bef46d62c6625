#include "engines/merge/deghost.h"

#include <algorithm>

#include "core/blocks.h"
#include "core/image.h"
#include "engines/merge/ghost_map.clh"
#include "engines/merge/ghost_map.h"

std::vector<int> seen_blocks(const Motion& motion, ZelSize frame) {
    const Motion half = at_half_size(motion);
    const zel::Bounds pixels{-0.25, -0.25, frame.width / 2.0 - 0.25, frame.height / 2.0 - 0.25};
    std::vector<int> ends;
    for (int y = 0; y < (frame.height + 1) / 2; ++y) {
        const zel::Span row =
            zel::span_into(pixels, zel::RowTransform(half.c, y), 1, {0, (frame.width + 1) / 2 - 1});
        ends.insert(ends.end(), {row.first, row.last});
    }
    return ends;
}

// `comparable` is null where all blocks can be compared.
static void limit(Plane<uint8_t> ghosts, const uint8_t* comparable, const std::vector<int>& seen) {
    for_samples(ghosts.size(), [&](int first, int row) {
        limit_ghosts(ghosts.data, comparable, shape_of(ghosts), seen.data(), first, row);
    });
}

static void replace(const MatchedReference& reference, const GhostMaps& ghosts, Nv12<uint8_t> frame) {
    for_samples(size_in_blocks(frame), [&](int first, int row) {
        replace_ghosts(reference, ghosts, mutable_nv12(frame), first, row);
    });
}

void ko_qv_deghost_host(Nv12<const uint8_t> reference, const DeghostParams& params, Arithmetic arithmetic,
                        Nv12<uint8_t> frame) {
    const ZelSize size = size_in_blocks(frame);
    Image<uint8_t> luma(size), chroma(size), comparable(size), scratch(size);
    // Asked for anew each time: ghost_map_smooth swaps images.
    const auto maps = [&] { return GhostMaps{luma->data, chroma->data, shape_of<uint8_t>(luma)}; };
    const MatchedReference matched{const_nv12(reference), &params.tables, arithmetic};
    for_samples(size, [&, found = maps()](int first, int row) {
        find_ghosts(matched, const_nv12(frame), found, comparable->data, first, row);
    });

    const DeghostSettings& settings = params.settings;
    const auto amplify = [&](Plane<const uint8_t> from, int radius, int gain, bool inverted,
                             Plane<uint8_t> to) {
        ko_qv_box_with_gain(from, radius, gain, inverted, arithmetic, to);
    };
    ghost_map_smooth(settings.luma_erosion_gain, settings.luma_dilation_gain, amplify, luma, scratch);
    ghost_map_smooth(settings.chroma_erosion_gain, settings.chroma_dilation_gain, amplify, chroma, scratch);
    const bool is_whole = arithmetic == whole_numbers;
    if (settings.use_exclusion_mask)
        grow_comparable(comparable, amplify, scratch);
    else if (is_whole)   // there, weights are always multiplied by the mask, whose 255 / 256 isn't quite 1
        for (int y = 0; y < size.height; ++y) std::fill_n(scratch->row(y), size.width, 255);
    const std::vector<int> seen = seen_blocks(params.motion, frame.luma.size());
    for (const Image<uint8_t>* const map : {&luma, &chroma})
        limit(*map, settings.use_exclusion_mask || is_whole ? scratch->data : nullptr, seen);
    replace(matched, maps(), frame);
}

void replace_unseen(Nv12<const uint8_t> reference, const DeghostParams& params, Arithmetic arithmetic,
                    Nv12<uint8_t> frame) {
    const Image<uint8_t> map(size_in_blocks(frame));
    for (int y = 0; y < map->height; ++y) std::fill_n(map->row(y), map->width, 0);
    limit(map, nullptr, seen_blocks(params.motion, frame.luma.size()));
    replace({const_nv12(reference), &params.tables, arithmetic},
            {map->data, map->data, shape_of<uint8_t>(map)}, frame);
}
