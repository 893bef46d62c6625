#include "engines/merge/ghost_map.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "core/box.h"
#include "core/numbers.h"
#include "core/vector_code.h"
#include "platform/parallel.h"

static void means(const RgbBlocks<uint8_t>& rgb, int16_t (&mean)[3][blocks_at_once]) {
    for (int c = 0; c < 3; ++c)
        for (int i = 0; i < blocks_at_once; ++i)
            mean[c][i] = rounded<2>(rgb.c[c][0][i] + rgb.c[c][1][i] + rgb.c[c][2][i] + rgb.c[c][3][i]);
}

ALSO_FOR_AVX2 void match(const DeghostParams& params, RgbBlocks<uint8_t>& reference) {
    const uint8_t white_start = params.white_start;
    uint8_t white_share[4][blocks_at_once], any = 0;   // in sixteenths
    for (int pixel = 0; pixel < 4; ++pixel)
        for (int i = 0; i < blocks_at_once; ++i) {
            const auto level = [&](int c) { return reference.c[c][pixel][i]; };
            const uint8_t least = std::min(std::min(level(0), level(1)), level(2));
            const uint8_t above = std::max(least, white_start) - white_start;
            white_share[pixel][i] = std::min<uint8_t>(above, 16);
            any |= white_share[pixel][i];
        }
    for (int c = 0; c < 3; ++c) look_up(params.match_lut[c], reference.c[c], reference.c[c]);
    if (!any) return;
    for (int c = 0; c < 3; ++c)
        for (int pixel = 0; pixel < 4; ++pixel)
            for (int i = 0; i < blocks_at_once; ++i) {
                uint8_t& level = reference.c[c][pixel][i];
                const int16_t share = white_share[pixel][i];
                level = rounded<4, int16_t>(level * (16 - share) + params.white[c] * share);
            }
}

// What a difference has beyond the margins on either side
static int16_t beyond(int16_t least, int16_t most, int16_t difference) {
    return difference - std::clamp(difference, least, most);
}

using Means = int16_t[3][blocks_at_once];

// Where a channel is white in both frames, the others still tell whether something moved. They must differ by
// more, and skies are no ghosts: there the frame shows what the reference doesn't.
static void compare_beside_white(const Means& seen, const Means& matched, const Means& in_range,
                                 const DeghostParams& params, Means& differences, uint8_t* comparable) {
    int16_t has_white[blocks_at_once], counts[blocks_at_once]{};
    for (int i = 0; i < blocks_at_once; ++i)
        has_white[i] = ~(in_range[0][i] & in_range[1][i] & in_range[2][i]);
    for (int c = 0; c < 3; ++c)
        for (int i = 0; i < blocks_at_once; ++i) {
            const int16_t least = matched[c][i] >= params.mapped_range[c].bright ? -255 : -48;
            const int16_t difference = beyond(least, 48, matched[c][i] - seen[c][i]) & in_range[c][i];
            differences[c][i] = (difference & has_white[i]) | (differences[c][i] & ~has_white[i]);
            counts[i] |= difference;
        }
    for (int i = 0; i < blocks_at_once; ++i) comparable[i] = ~has_white[i] | -(counts[i] != 0);
}

ALSO_FOR_AVX2 void compare(const RgbBlocks<uint8_t>& frame, const RgbBlocks<uint8_t>& reference,
                           const DeghostParams& params, Arithmetic arithmetic, GhostBlocks& ghosts) {
    Means matched, seen, differences;
    means(reference, matched);
    means(frame, seen);

    // Black and white hold no detail: where both frames are beyond a channel's range, it can't tell.
    Means above, below;   // 0 or -1
    int16_t all_below = -1;
    for (int c = 0; c < 3; ++c) {
        const int16_t low = params.mapped_range[c].low, high = params.mapped_range[c].high,
                      dark = params.mapped_range[c].dark;
        for (int i = 0; i < blocks_at_once; ++i) {
            above[c][i] = -(std::max(seen[c][i], matched[c][i]) >= low);
            below[c][i] = -(std::min(seen[c][i], matched[c][i]) < high);
            all_below &= below[c][i];
            // One dark level of the reference stands for many of a brighter frame.
            const int16_t margin = (std::max(dark, matched[c][i]) - matched[c][i]) >> 2;
            differences[c][i] =
                beyond(-margin, margin, matched[c][i] - seen[c][i]) & above[c][i] & below[c][i];
        }
    }
    for (int i = 0; i < blocks_at_once; ++i) ghosts.comparable[i] = above[1][i] & below[1][i];
    if (params.settings.joint_exclusion && !all_below)
        compare_beside_white(seen, matched, below, params, differences, ghosts.comparable);

    uint8_t luma[blocks_at_once], chroma[blocks_at_once];
    const auto keep = [&](int i, int y, int u, int v) {
        luma[i] = std::min(std::abs(y), 255);
        chroma[i] = std::min(std::max(std::abs(u), std::abs(v)), 255);
    };
    if (arithmetic == Arithmetic::whole_numbers)
        for (int i = 0; i < blocks_at_once; ++i) {
            const int r = differences[0][i], g = differences[1][i], b = differences[2][i];
            keep(i, rounded<12>(1225 * r + 2404 * g + 467 * b), rounded<12>(-691 * r - 1357 * g + 2048 * b),
                 rounded<12>(2048 * r - 1715 * g - 333 * b));
        }
    else
        for (int i = 0; i < blocks_at_once; ++i) {
            const float r = differences[0][i], g = differences[1][i], b = differences[2][i];
            keep(i, round_to_int(0.299f * r + 0.587f * g + 0.114f * b),
                 round_to_int(-0.16874f * r - 0.33126f * g + 0.5f * b),
                 round_to_int(0.5f * r - 0.41869f * g - 0.08131f * b));
        }
    for (int i = 0; i < blocks_at_once; ++i) {
        ghosts.luma[i] = params.luma_ramp[luma[i]];
        ghosts.chroma[i] = params.chroma_ramp[chroma[i]];
    }
}

ALSO_FOR_AVX2 static void box_row(Plane<const uint8_t> src, int y, int radius, uint16_t gain, bool inverted,
                                  Arithmetic arithmetic, uint8_t* to) {
    const auto sums = box_sums<uint16_t>(src, y, radius, [](int sample) { return sample; });
    const int area = (2 * radius + 1) * (2 * radius + 1);
    const uint8_t flipped = inverted ? 255 : 0;
    if (arithmetic == Arithmetic::whole_numbers) {
        const int log2_area = std::bit_width(static_cast<unsigned>(area)) - 1;
        const uint32_t factor = (gain << (6 + log2_area)) / area, below_half = (1 << (log2_area - 1)) - 1;
        const uint16_t most = inverted ? 255 * area : 0;
        for (int x = 0; x < src.width; ++x) {
            const uint32_t sum = std::abs(most - sums[x]),
                           share = (sum + below_half + (sum >> log2_area & 1)) >> log2_area;
            to[x] = std::min<uint32_t>(rounded<10>(share * factor), 255) ^ flipped;
        }
        return;
    }
    const float of_area = 1.0f / area;
    for (int x = 0; x < src.width; ++x) {
        const uint8_t mean = static_cast<int>(sums[x] * of_area + 0.5f);   // the area is odd: no halves
        const uint16_t scaled = (mean ^ flipped) * gain;
        to[x] = std::min<int>(rounded<4>(scaled), 255) ^ flipped;
    }
}

void ko_qv_box_with_gain(Plane<const uint8_t> src, int radius, int gain, bool inverted, Arithmetic arithmetic,
                         Plane<uint8_t> dst) {
    parallel_for(dst.height,
                 [&](int y) { may_throw(box_row)(src, y, radius, gain, inverted, arithmetic, dst.row(y)); });
}

void ghost_map_smooth(int erosion_gain, int dilation_gain, Arithmetic arithmetic, Image<uint8_t>& map,
                      Image<uint8_t>& scratch) {
    ko_qv_box_with_gain(map, 1, erosion_gain, true, arithmetic, scratch);
    ko_qv_box_with_gain(scratch, 4, dilation_gain, false, arithmetic, map);
    ko_qv_box_with_gain(map, 4, 16, false, arithmetic, scratch);
    std::swap(map, scratch);
}
