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

static void replace(const MatchedReference& reference, const GhostMaps& ghosts,
                    const std::vector<int>& seen_ends, Nv12<uint8_t> frame) {
    for_samples(size_in_blocks(frame), [&](int first, int row) {
        replace_ghosts(reference, ghosts, seen_ends.data(), mutable_nv12(frame), first, row);
    });
}

// box_with_gain, as ghost_map_smooth and grow_comparable call it
static auto amplifier(Arithmetic arithmetic) {
    return [=](Plane<const uint8_t> from, int radius, int gain, bool inverted, Plane<uint8_t> to) {
        box_with_gain(from, radius, gain, inverted, arithmetic, to);
    };
}

void ko_qv_deghost_host(Nv12<const uint8_t> reference, const DeghostParams& params, Arithmetic arithmetic,
                        Nv12<uint8_t> frame) {
    const ZelSize size = size_in_blocks(frame);
    Image<uint8_t> luma(size), chroma(size), comparable(size), scratch(size);
    const DevicePlane map = shape_of<uint8_t>(luma);
    const MatchedReference matched{const_nv12(reference), &params.tables, arithmetic};
    const GhostMaps found{luma->data, chroma->data, comparable->data, map};
    for_samples(size,
                [&](int first, int row) { find_ghosts(matched, const_nv12(frame), found, first, row); });

    const DeghostSettings& settings = params.settings;
    const auto amplify = amplifier(arithmetic);
    ghost_map_smooth(settings.luma_erosion_gain, settings.luma_dilation_gain, amplify, luma, scratch);
    ghost_map_smooth(settings.chroma_erosion_gain, settings.chroma_dilation_gain, amplify, chroma, scratch);
    const Image<uint8_t>& comparable_grown = scratch;
    const bool is_whole = arithmetic == whole_numbers, has_mask = params.tables.use_exclusion_mask;
    // The image-processing unit always multiplies weights by this map, and 255 / 256 isn't quite 1.
    if (has_mask)
        grow_comparable(comparable, amplify, comparable_grown);
    else if (is_whole)
        for (int y = 0; y < size.height; ++y) std::fill_n(comparable_grown->row(y), size.width, 255);
    replace(matched, {luma->data, chroma->data, has_mask || is_whole ? comparable_grown->data : nullptr, map},
            seen_blocks(params.motion, frame.luma.size()), frame);
}

void replace_unseen(Nv12<const uint8_t> reference, const DeghostParams& params, Arithmetic arithmetic,
                    Nv12<uint8_t> frame) {
    const ZelSize size = size_in_blocks(frame);
    const Image<uint8_t> no_ghosts(size), comparable(size), comparable_grown(size);
    for (int y = 0; y < size.height; ++y) {
        std::fill_n(no_ghosts->row(y), size.width, 0);
        std::fill_n(comparable->row(y), size.width, 0);
    }
    const DevicePlane map = shape_of<uint8_t>(no_ghosts);
    const MatchedReference matched{const_nv12(reference), &params.tables, arithmetic};
    const std::vector<int> seen_ends = seen_blocks(params.motion, frame.luma.size());
    const bool has_mask = params.tables.use_exclusion_mask;
    if (has_mask) {
        // Only strips at the edges are compared, which saves time. The ghosts found there aren't used: the
        // grown map overwrites them.
        const GhostMaps found{comparable_grown->data, comparable_grown->data, comparable->data, map};
        for_samples(size, [&](int first, int row) {
            const int last = std::min(first + samples_at_once, size.width) - 1;
            if (first < seen_ends[2 * row] || last > seen_ends[2 * row + 1])
                find_ghosts(matched, const_nv12(frame), found, first, row);
        });
        grow_comparable(comparable, amplifier(arithmetic), comparable_grown);
    }
    replace(matched, {no_ghosts->data, no_ghosts->data, has_mask ? comparable_grown->data : nullptr, map},
            seen_ends, frame);
}
