#include "engines/merge/luma_fusion.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "core/numbers.h"
#include "core/vector_code.h"
#include "engines/merge/luma_fusion.clh"
#include "platform/parallel.h"

LumaBlendSettings ko_qv_luma_blend_tuning(int highlights, int mid_tones, int shadows, int sharpness) {
    LumaBlendSettings settings;
    settings.highlights_weight = highlights / 255.0f;
    settings.highlight_knee_low = 152 + mid_tones * 40 / 255;
    settings.highlight_knee_high = 208 + mid_tones * 80 / 255;
    settings.shadows_weight = shadows / 255.0f;
    settings.sharpness = sharpness * 32 / 255;
    return settings;
}

ExposureWeights::ExposureWeights(const LumaBlendSettings& s)
    : sharpen_levels(s.sharpen_levels), sharpness(s.sharpness) {
    const auto fixed = [](float weight) {
        return std::clamp(static_cast<int>(std::round(8192 * weight)), 0, 8191);
    };
    const auto knee = [](int low, int high, int from, int to, int code) -> int16_t {
        if (code <= low) return from;
        if (code > high) return to;
        return std::round((to - from) / static_cast<float>(high - low) * (code - low) + from);
    };
    for (int code = 0; code < 256; ++code) {
        dark[code] =
            knee(s.highlight_knee_low / 2, s.highlight_knee_high / 2, 0, fixed(s.highlights_weight), code);
        middle[code] = knee(s.shadow_knee_low, s.shadow_knee_high, fixed(1 - s.shadows_weight), 8191, code);
    }
}

namespace {
constexpr int band = 8;   // of rows that one thread makes

// The row with its edges repeated, for which it has room on either side
template <int beyond, class Sample> const Sample* with_edges(Sample* row, int width) {
    for (int i = 1; i <= beyond; ++i) row[-i] = row[0], row[width - 1 + i] = row[width - 1];
    return row - beyond;
}

// Rows are filtered down the columns first; in whole numbers, across them first.

// A row of `larger` at half its size, rounded up. `scratch` holds 4 rows and 6 samples.
VECTOR_CODE void reduce_row(Plane<const uint8_t> larger, int row, Arithmetic arithmetic, uint8_t* scratch,
                            uint8_t* out) {
    const uint8_t* rows[5];
    for (int i = 0; i < 5; ++i) rows[i] = larger.nearest_row(2 * row + i - 2);
    const int width = larger.width, half = (width + 1) / 2;
    uint8_t* const whole = scratch + 2;
    if (arithmetic == Arithmetic::whole_numbers) {
        for (int i = 0; i < 5; ++i) {
            uint8_t* const reduced = whole + width + 2 + i * half;
            std::copy_n(rows[i], width, whole);
            reduce_across(with_edges<2>(whole, width), half, reduced);
            rows[i] = reduced;
        }
        reduce_down(rows, half, out);
    } else {
        reduce_down(rows, width, whole);
        reduce_across(with_edges<2>(whole, width), half, out);
    }
}

// A row of `smaller` at twice its size, its values times 4. `scratch` holds 3 rows and 4 samples.
VECTOR_CODE void expand_row(Plane<const uint8_t> smaller, int row, int width, Arithmetic arithmetic,
                            int16_t* scratch, int16_t* out) {
    const uint8_t* const rows[] = {smaller.nearest_row(row / 2 - 1), smaller.row(row / 2),
                                   smaller.nearest_row(row / 2 + 1)};
    const int columns = smaller.width;
    int16_t *const narrow = scratch + 1, *const pairs = narrow + columns + 1;
    if (arithmetic == Arithmetic::whole_numbers) {
        int16_t* const wide = pairs + columns + 1;
        for (int i = row % 2; i < 3; ++i) {
            for (int x = 0; x < columns; ++x) narrow[x] = 4 * rows[i][x];
            expand_across(with_edges<1>(narrow, columns), width, pairs, i ? wide + (i - 1) * width : out);
        }
        const int16_t *const here = wide, *const below = wide + width;
        if (row % 2)
            for (int x = 0; x < width; ++x) out[x] = rounded<1, uint16_t>(here[x] + below[x]);
        else
            for (int x = 0; x < width; ++x) out[x] = rounded<3, uint16_t>(out[x] + 6 * here[x] + below[x]);
        return;
    }
    expand_down(rows, row, columns, narrow);
    expand_across(with_edges<1>(narrow, columns), width, pairs, out);
}

// A picture and its halvings, for which there is memory
std::vector<Plane<const uint8_t>> gaussian_pyramid(Plane<const uint8_t> picture, Arithmetic arithmetic,
                                                   const PyramidLayout& layout, Plane<uint8_t> memory) {
    std::vector<Plane<const uint8_t>> pyramid{picture};
    for (const ZelRect& rect : layout.levels) {
        const Plane<const uint8_t> larger = pyramid.back();
        const Plane<uint8_t> level = memory.part(rect);
        parallel_for_bands(level.height, band, [&](int begin, int end) {
            const Image<uint8_t> scratch({4 * larger.width + 6, 1});
            for (int y = begin; y < end; ++y) reduce_row(larger, y, arithmetic, scratch->data, level.row(y));
        });
        pyramid.push_back(level);
    }
    return pyramid;
}

// Looks up the weights, for which `scratch` has room.
VECTOR_CODE void fuse_row(FusedRows rows, const ExposureWeights& weights, LevelSettings settings, int width,
                          int16_t* scratch, uint8_t* out) {
    look_up(weights.dark, rows.dark, scratch, width);
    look_up(weights.middle, rows.middle, scratch + width, width);
    rows.dark_weights = scratch, rows.middle_weights = scratch + width;
    fuse_samples(rows, settings, width, out);
}
}

PyramidLayout luma_pyramid_layout(ZelSize picture) {
    PyramidLayout layout =
        pyramid_layout(picture, ko_qv_pyr_get_depth(picture), PyramidPlacement::side_by_side);
    layout.buffer = {std::max(layout.buffer.width, 1), std::max(layout.buffer.height, 1)};
    return layout;
}

LumaPyramids ko_qv_luma_processing_host(const Exposures& exposures, const ExposureWeights& weights,
                                        Arithmetic arithmetic, Plane<uint8_t> out) {
    const PyramidLayout layout = luma_pyramid_layout(out.size());
    const int smallest = layout.levels.size();
    LumaPyramids made;
    std::vector<Plane<const uint8_t>> pyramids[3];
    parallel_for(4, [&](int i) {
        made[i] = Image<uint8_t>(layout.buffer);
        if (i < 3) pyramids[i] = gaussian_pyramid(exposures[i], arithmetic, layout, made[i]);
    });
    const auto result = [&](int level) { return level ? made[3]->part(layout.levels[level - 1]) : out; };
    for (int level = smallest; level >= 0; --level) {
        const Plane<uint8_t> to = result(level);
        const int width = to.width;
        const LevelSettings settings{weights.gain(level, smallest), weights.by_most_bright()};
        parallel_for_bands(to.height, band, [&](int begin, int end) {
            const Image<int16_t> expanded({width, 4}), scratch({3 * width + 4, 1});
            if (level == smallest)
                for (int i = 0; i < 4; ++i) std::fill_n(expanded->row(i), width, 0);
            for (int y = begin; y < end; ++y) {
                if (level < smallest) {
                    for (int i = 0; i < 3; ++i)
                        expand_row(pyramids[i][level + 1], y, width, arithmetic, scratch->data,
                                   expanded->row(i));
                    expand_row(result(level + 1), y, width, arithmetic, scratch->data, expanded->row(3));
                }
                const auto seen = [&](int i) { return pyramids[i][level].row(y); };
                const auto smaller = [&](int i) { return expanded->row(i); };   // 0 for the smallest level
                const FusedRows rows{seen(0),    seen(1),    seen(2), smaller(0), smaller(1),
                                     smaller(2), smaller(3), {},      {}};
                fuse_row(rows, weights, settings, width, scratch->data, to.row(y));
            }
        });
    }
    return made;
}
