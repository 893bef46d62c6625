#include "engines/registration/ghost_map.h"

#include <algorithm>
#include <vector>

#include "core/box.h"
#include "core/numbers.h"
#include "platform/parallel.h"

static void means(const RgbBlocks<uint8_t>& rgb, int16_t (&mean)[3][blocks_at_once]) {
    for (int c = 0; c < 3; ++c)
        for (int i = 0; i < blocks_at_once; ++i)
            mean[c][i] = rounded<2>(rgb.c[c][0][i] + rgb.c[c][1][i] + rgb.c[c][2][i] + rgb.c[c][3][i]);
}

void compare(const RgbBlocks<uint8_t>& frame, RgbBlocks<uint8_t>& reference, const DeghostParams& params,
             GhostBlocks& ghosts) {
    const uint8_t white = 255 - params.settings.top_ramp_length, white_match = params.white_match;
    const auto& [red, green, blue] = reference.c;
    uint8_t least[4][blocks_at_once];   // what all channels of a pixel become at least; noise makes no specks
    for (int pixel = 0; pixel < 4; ++pixel)
        for (int i = 0; i < blocks_at_once; ++i) {
            const int16_t darkest = std::min({red[pixel][i], green[pixel][i], blue[pixel][i]});
            least[pixel][i] = std::max(white_match - 16 * std::max(white - darkest, 0), 0);
        }
    for (int c = 0; c < 3; ++c) {
        const uint8_t* const match = params.match_lut[c].data();
        for (int pixel = 0; pixel < 4; ++pixel)
            for (int i = 0; i < blocks_at_once; ++i) {
                uint8_t& level = reference.c[c][pixel][i];
                level = std::max(match[level], least[pixel][i]);
            }
    }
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
    for (int i = 0; i < blocks_at_once; ++i) ghosts.comparable[i] = above[1][i] & below[1][i];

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

void ko_qv_box_with_gain(Plane<const uint8_t> src, int radius, int gain, bool inverted, Plane<uint8_t> dst) {
    const int side = 2 * radius + 1, area = side * side;
    std::vector<uint8_t> results(255 * area + 1);   // by the sum of the samples
    for (int sum = 0; sum <= 255 * area; ++sum) {
        const int total = inverted ? 255 * area - sum : sum, mean = (2 * total + area) / (2 * area);
        const int value = std::min(rounded<4>(mean * gain), 255);
        results[sum] = inverted ? 255 - value : value;
    }
    parallel_for(dst.height, [&](int y) {
        const std::vector<int> sums = box_sums(src, y, radius, [](int sample) { return sample; });
        uint8_t* const to = dst.row(y);
        for (int x = 0; x < dst.width; ++x) to[x] = results[sums[x]];
    });
}

void ghost_map_smooth(int erosion_gain, int dilation_gain, Image<uint8_t>& map, Image<uint8_t>& scratch) {
    ko_qv_box_with_gain(map, 1, erosion_gain, true, scratch);
    ko_qv_box_with_gain(scratch, 4, dilation_gain, false, map);
    ko_qv_box_with_gain(map, 4, 16, false, scratch);
    std::swap(map, scratch);
}
