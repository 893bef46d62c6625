#include "engines/merge/ghost_map.h"

#include <algorithm>

#include "core/numbers.h"
#include "core/vector_code.h"
#include "platform/parallel.h"

VECTOR_CODE void match(const DeghostParams& params, RgbBlocks<uint8_t>& reference) {
    uint8_t white_share[4][blocks_at_once];
    const bool has_white = find_white(reference.c, params.white_start, white_share);
    for (int c = 0; c < 3; ++c) look_up(params.match_lut[c], reference.c[c], reference.c[c]);
    if (has_white) blend_with_white(params.white.data(), white_share, reference.c);
}

VECTOR_CODE void compare(const RgbBlocks<uint8_t>& frame, const RgbBlocks<uint8_t>& reference,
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
    look_up(params.luma_ramp, luma, ghosts.luma, blocks_at_once);
    look_up(params.chroma_ramp, chroma, ghosts.chroma, blocks_at_once);
}

namespace {
struct Amplification {
    uint16_t gain;
    bool inverted;
    Arithmetic arithmetic;
};
}

// Rows of a band: the sums of columns follow from one row to the next. `columns` has room for them and for
// `radius` more on either side.
template <int radius> VECTOR_CODE static void box_rows(Plane<const uint8_t> src, int begin, int end,
                                                       const Amplification& amplification, uint16_t* columns,
                                                       Plane<uint8_t> dst) {
    const auto [gain, inverted, arithmetic] = amplification;
    const int width = src.width;
    uint16_t* const down = columns + radius;
    std::fill_n(down, width, 0);
    for (int j = -radius - 1; j < radius; ++j) {
        const uint8_t* const row = src.nearest_row(begin + j);
        for (int x = 0; x < width; ++x) down[x] += row[x];
    }
    const auto sum_at = [down](int x) {
        uint16_t sum = 0;
        for (int i = -radius; i <= radius; ++i) sum += down[x + i];
        return sum;
    };
    const BoxArea area = box_area(radius);
    const uint8_t flipped = inverted ? 255 : 0;
    for (int y = begin; y < end; ++y) {
        const uint8_t *const last = src.nearest_row(y + radius), *const gone =
                                                                     src.nearest_row(y - radius - 1);
        for (int x = 0; x < width; ++x) down[x] += last[x] - gone[x];
        std::fill_n(columns, radius, down[0]);
        std::fill_n(down + width, radius, down[width - 1]);
        uint8_t* const to = dst.row(y);
        if (arithmetic == Arithmetic::whole_numbers) {
            const uint32_t factor = (gain << (6 + area.bits)) / area.samples,
                           below_half = (1 << (area.bits - 1)) - 1;
            const uint16_t most = inverted ? 255 * area.samples : 0;
            for (int x = 0; x < width; ++x) {
                const uint32_t sum = std::abs(most - sum_at(x)),
                               share = (sum + below_half + (sum >> area.bits & 1)) >> area.bits;
                to[x] = std::min<uint32_t>(rounded<10>(share * factor), 255) ^ flipped;
            }
        } else {
            for (int x = 0; x < width; ++x) to[x] = amplified(sum_at(x), area, gain, flipped);
        }
    }
}

void ko_qv_box_with_gain(Plane<const uint8_t> src, int radius, int gain, bool inverted, Arithmetic arithmetic,
                         Plane<uint8_t> dst) {
    const auto rows = radius == 1 ? box_rows<1> : radius == 2 ? box_rows<2> : box_rows<4>;
    parallel_for_bands(dst.height, 16, [&](int begin, int end) {
        const Image<uint16_t> columns({src.width + 2 * radius, 1});
        rows(src, begin, end, {static_cast<uint16_t>(gain), inverted, arithmetic}, columns->data, dst);
    });
}
