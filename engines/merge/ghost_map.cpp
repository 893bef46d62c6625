#include "engines/merge/ghost_map.h"

#include <algorithm>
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

void match(const DeghostParams& params, RgbBlocks<uint8_t>& reference) {
    for (int c = 0; c < 3; ++c) look_up(params.match_lut[c], reference.c[c], reference.c[c]);
}

ALSO_FOR_AVX2 void compare(const RgbBlocks<uint8_t>& frame, const RgbBlocks<uint8_t>& reference,
                           const DeghostParams& params, GhostBlocks& ghosts) {
    int16_t matched[3][blocks_at_once], seen[3][blocks_at_once];
    means(reference, matched);
    means(frame, seen);

    // Black and white hold no detail: where both frames are beyond a channel's range, it can't tell.
    int16_t above[3][blocks_at_once], below[3][blocks_at_once];   // 0 or -1
    for (int c = 0; c < 3; ++c) {
        const int16_t low = params.mapped_range[c].low, high = params.mapped_range[c].high;
        for (int i = 0; i < blocks_at_once; ++i) {
            above[c][i] = -(std::max(seen[c][i], matched[c][i]) >= low);
            below[c][i] = -(std::min(seen[c][i], matched[c][i]) < high);
        }
    }
    if (params.settings.joint_exclusion)
        for (int i = 0; i < blocks_at_once; ++i)
            below[0][i] = below[1][i] = below[2][i] = below[0][i] & below[1][i] & below[2][i];
    for (int i = 0; i < blocks_at_once; ++i)
        ghosts.comparable[i] = params.settings.joint_exclusion ? below[1][i] : above[1][i] & below[1][i];

    uint8_t luma[blocks_at_once], chroma[blocks_at_once];
    for (int i = 0; i < blocks_at_once; ++i) {
        const auto difference = [&](int c) -> float {
            return (matched[c][i] - seen[c][i]) & above[c][i] & below[c][i];
        };
        const float r = difference(0), g = difference(1), b = difference(2);
        luma[i] = std::min(std::abs(round_to_int(0.299f * r + 0.587f * g + 0.114f * b)), 255);
        const int u = round_to_int(-0.16874f * r - 0.33126f * g + 0.5f * b),
                  v = round_to_int(0.5f * r - 0.41869f * g - 0.08131f * b);
        chroma[i] = std::min(std::max(std::abs(u), std::abs(v)), 255);
    }
    for (int i = 0; i < blocks_at_once; ++i) {
        ghosts.luma[i] = params.luma_ramp[luma[i]];
        ghosts.chroma[i] = params.chroma_ramp[chroma[i]];
    }
}

ALSO_FOR_AVX2 static void box_row(Plane<const uint8_t> src, int y, int radius, uint16_t gain, bool inverted,
                                  uint8_t* to) {
    const auto sums = box_sums<uint16_t>(src, y, radius, [](int sample) { return sample; });
    const float of_area = 1.0f / ((2 * radius + 1) * (2 * radius + 1));
    const uint8_t flipped = inverted ? 255 : 0;
    for (int x = 0; x < src.width; ++x) {
        const uint8_t mean = static_cast<int>(sums[x] * of_area + 0.5f);   // the area is odd: no halves
        const uint16_t scaled = (mean ^ flipped) * gain;
        to[x] = std::min<int>(rounded<4>(scaled), 255) ^ flipped;
    }
}

void ko_qv_box_with_gain(Plane<const uint8_t> src, int radius, int gain, bool inverted, Plane<uint8_t> dst) {
    parallel_for(dst.height, [&](int y) { box_row(src, y, radius, gain, inverted, dst.row(y)); });
}

void ghost_map_smooth(int erosion_gain, int dilation_gain, Image<uint8_t>& map, Image<uint8_t>& scratch) {
    ko_qv_box_with_gain(map, 1, erosion_gain, true, scratch);
    ko_qv_box_with_gain(scratch, 4, dilation_gain, false, map);
    ko_qv_box_with_gain(map, 4, 16, false, scratch);
    std::swap(map, scratch);
}
