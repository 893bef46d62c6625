#include "engines/merge/ghost_map.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "core/box.h"
#include "core/numbers.h"
#include "core/vector_code.h"
#include "platform/parallel.h"

ALSO_FOR_AVX2 void match(const DeghostParams& params, RgbBlocks<uint8_t>& reference) {
    uint8_t white_share[4][blocks_at_once];
    const bool has_white = find_white(reference.c, params.white_start, white_share);
    for (int c = 0; c < 3; ++c) look_up(params.match_lut[c], reference.c[c], reference.c[c]);
    if (has_white) blend_with_white(params.white.data(), white_share, reference.c);
}

ALSO_FOR_AVX2 void compare(const RgbBlocks<uint8_t>& frame, const RgbBlocks<uint8_t>& reference,
                           const DeghostParams& params, Arithmetic arithmetic, GhostBlocks& ghosts) {
    int16_t differences[3][blocks_at_once];
    find_differences(frame.c, reference.c, params.mapped_range, params.settings.joint_exclusion, differences,
                     ghosts.comparable);
    uint8_t luma[blocks_at_once], chroma[blocks_at_once];
    if (arithmetic == Arithmetic::whole_numbers)
        for (int i = 0; i < blocks_at_once; ++i) {
            const int r = differences[0][i], g = differences[1][i], b = differences[2][i];
            const int y = rounded<12>(1225 * r + 2404 * g + 467 * b),
                      u = rounded<12>(-691 * r - 1357 * g + 2048 * b),
                      v = rounded<12>(2048 * r - 1715 * g - 333 * b);
            luma[i] = std::min(std::abs(y), 255);
            chroma[i] = std::min(std::max(std::abs(u), std::abs(v)), 255);
        }
    else
        split_differences(differences, luma, chroma);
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
    for (int x = 0; x < src.width; ++x) to[x] = amplified(sums[x], of_area, gain, flipped);
}

void ko_qv_box_with_gain(Plane<const uint8_t> src, int radius, int gain, bool inverted, Arithmetic arithmetic,
                         Plane<uint8_t> dst) {
    parallel_for(dst.height,
                 [&](int y) { may_throw(box_row)(src, y, radius, gain, inverted, arithmetic, dst.row(y)); });
}
