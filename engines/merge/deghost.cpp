#include "engines/merge/deghost.h"

#include <algorithm>
#include <vector>

#include "core/image.h"
#include "core/numbers.h"
#include "core/plane_filter.h"
#include "core/vector_code.h"
#include "engines/merge/ghost_map.h"
#include "platform/parallel.h"

VECTOR_CODE void blend_rows(Nv12<const uint8_t> matched, const GhostWeights& weights, int row,
                            uint8_t* scratch, Nv12<uint8_t> frame) {
    const int width = frame.luma.width, last = weights.luma.width - 1;
    const uint8_t* const here = weights.luma.row(row);
    for (int below = 0; below < 2 && 2 * row + below < frame.luma.height; ++below) {
        const uint8_t* const next = weights.luma.nearest_row(row + below);
        for (int i = 0; i < last; ++i) {
            const uint16_t left = here[i] + next[i], right = here[i + 1] + next[i + 1];
            scratch[2 * i] = rounded_16(2 * left, 2);
            scratch[2 * i + 1] = rounded_16(left + right, 2);
        }
        scratch[2 * last] = scratch[2 * last + 1] = rounded_16(2 * (here[last] + next[last]), 2);
        uint8_t* const luma = frame.luma.row(2 * row + below);
        const uint8_t* const from = matched.luma.row(below);
        for (int x = 0; x < width; ++x) luma[x] = blended(from[x], luma[x], scratch[x], 8);
    }
    if (row >= frame.chroma.height) return;
    uint8_t* const colours = frame.chroma.row(row);
    const uint8_t *const from = matched.chroma.row(0), *const weight = weights.chroma.row(row);
    for (int i = 0; i < frame.chroma.width / 2; ++i) {
        colours[2 * i] = blended(from[2 * i], colours[2 * i], weight[i], 8);
        colours[2 * i + 1] = blended(from[2 * i + 1], colours[2 * i + 1], weight[i], 8);
    }
}

VECTOR_CODE static void exclude_row(const uint8_t* mask, uint8_t* map, int width) {
    for (int x = 0; x < width; ++x) map[x] = rounded_16(map[x] * mask[x], 8);
}
// Pixels that can't be compared are no ghosts.
static void exclude(Plane<const uint8_t> mask, Plane<uint8_t> map) {
    parallel_for(map.height, [&](int y) { exclude_row(mask.row(y), map.row(y), map.width); });
}

std::vector<zel::Span> seen_blocks(const Motion& motion, ZelSize frame) {
    const Motion half = at_half_size(motion);
    const zel::Bounds pixels{-0.25, -0.25, frame.width / 2.0 - 0.25, frame.height / 2.0 - 0.25};
    std::vector<zel::Span> rows((frame.height + 1) / 2);
    for (size_t y = 0; y < rows.size(); ++y)
        rows[y] = zel::span_into(pixels, zel::RowTransform(half.c, y), 1, {0, (frame.width + 1) / 2 - 1});
    return rows;
}

static void mark_unseen(const Motion& motion, ZelSize frame, Plane<uint8_t> map) {
    const std::vector<zel::Span> seen = seen_blocks(motion, frame);
    for (int y = 0; y < map.height; ++y) {
        std::fill(map.row(y), map.row(y) + seen[y].first, 255);
        std::fill(map.row(y) + seen[y].last + 1, map.row(y) + map.width, 255);
    }
}

// Whether any of these blocks takes something from the reference; luma's weights reach one block further.
static bool shows_ghosts(const GhostWeights& weights, int first, int row) {
    const uint8_t *const luma = weights.luma.row(row), *const below = weights.luma.nearest_row(row + 1),
                         *const chroma = weights.chroma.row(row);
    uint8_t any = 0;
    for (int i = first; i < std::min(first + blocks_at_once + 1, weights.luma.width); ++i)
        any |= luma[i] | below[i] | chroma[i];
    return any;
}

static RgbBlocks<uint8_t> matched_blocks(Nv12<const uint8_t> reference, const DeghostParams& params,
                                         Arithmetic arithmetic, int first, int row) {
    RgbBlocks<uint8_t> blocks;
    to_rgb(load_blocks(reference, first, row), arithmetic, blocks);
    match(params, blocks);
    return blocks;
}

// Puts the matched reference into the frame, by its weights.
static void take(Nv12<const uint8_t> reference, const DeghostParams& params, Arithmetic arithmetic,
                 const GhostWeights& weights, Nv12<uint8_t> frame) {
    constexpr int band = 8;
    parallel_for_bands(weights.luma.height, band, [&](int begin, int end) {
        const Nv12Image matched({frame.luma.width, 2});   // unset where nothing is taken from it
        const Image<uint8_t> scratch({2 * weights.luma.width, 1});
        for (int row = begin; row < end; ++row) {
            bool has_ghosts = false;
            for (int first = 0; first < weights.luma.width; first += blocks_at_once)
                if (shows_ghosts(weights, first, row)) {
                    YuvBlocks out;
                    to_yuv(matched_blocks(reference, params, arithmetic, first, row), arithmetic, out);
                    store_blocks(out, matched, first, 0);
                    has_ghosts = true;
                }
            if (has_ghosts) blend_rows(matched, weights, row, scratch->data, frame);
        }
    });
}

void ko_qv_deghost_host(Nv12<const uint8_t> reference, const DeghostParams& params, Arithmetic arithmetic,
                        Nv12<uint8_t> frame) {
    const ZelSize size{blocks_across(frame), blocks_down(frame)};
    Image<uint8_t> luma(size), chroma(size), comparable(size), scratch(size);
    parallel_for(size.height, [&](int row) {
        for (int first = 0; first < size.width; first += blocks_at_once) {
            RgbBlocks<uint8_t> seen;
            to_rgb(load_blocks(frame, first, row), arithmetic, seen);
            GhostBlocks ghosts;
            compare(seen, matched_blocks(reference, params, arithmetic, first, row), params, arithmetic,
                    ghosts);
            const int count = std::min(blocks_at_once, size.width - first);
            std::copy_n(ghosts.luma, count, luma->row(row) + first);
            std::copy_n(ghosts.chroma, count, chroma->row(row) + first);
            std::copy_n(ghosts.comparable, count, comparable->row(row) + first);
        }
    });

    const DeghostSettings& settings = params.settings;
    const auto amplify = [&](Plane<const uint8_t> from, int radius, int gain, bool inverted,
                             Plane<uint8_t> to) {
        ko_qv_box_with_gain(from, radius, gain, inverted, arithmetic, to);
    };
    ghost_map_smooth(settings.luma_erosion_gain, settings.luma_dilation_gain, amplify, luma, scratch);
    ghost_map_smooth(settings.chroma_erosion_gain, settings.chroma_dilation_gain, amplify, chroma, scratch);
    const bool is_whole = arithmetic == Arithmetic::whole_numbers;
    if (settings.use_exclusion_mask || is_whole) {
        if (settings.use_exclusion_mask)
            grow_comparable(comparable, amplify, scratch);
        else
            for (int y = 0; y < size.height; ++y) std::fill_n(scratch->row(y), size.width, 255);
        exclude(scratch, luma);
        exclude(scratch, chroma);
    }
    mark_unseen(params.motion, frame.luma.size(), luma);
    mark_unseen(params.motion, frame.luma.size(), chroma);
    take(reference, params, arithmetic, {luma, chroma}, frame);
}

void replace_unseen(Nv12<const uint8_t> reference, const DeghostParams& params, Arithmetic arithmetic,
                    Nv12<uint8_t> frame) {
    const Image<uint8_t> map({blocks_across(frame), blocks_down(frame)});
    for (int y = 0; y < map->height; ++y) std::fill_n(map->row(y), map->width, 0);
    mark_unseen(params.motion, frame.luma.size(), map);
    take(reference, params, arithmetic, {map, map}, frame);
}
