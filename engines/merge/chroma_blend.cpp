#include "engines/merge/chroma_blend.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <vector>

#include "core/error.h"
#include "core/numbers.h"
#include "core/vector_code.h"
#include "engines/merge/chroma_blend.clh"
#include "engines/merge/deghost_settings.h"
#include "platform/parallel.h"

ChromaBlendSettings::ChromaBlendSettings(int highlights_sat, int transient_width)
    : stages{{0, 250, 255, 0}, {80, 120, 255, 0}} {
    constexpr int weights[] = {125, 100, 75, 50, 25, 0}, widths[] = {8, 16, 32, 64, 128, 128};
    stages[0].high_weight = weights[highlights_sat / 50];
    stages[0].low_thr = stages[0].high_thr - widths[transient_width / 50];
}

std::array<uint8_t, 256> ChromaBlendStage::weights(Arithmetic arithmetic) const {
    const int log2 = std::bit_width(static_cast<unsigned>(high_thr - low_thr)) - 1;
    const int end = low_thr + (1 << log2), rise = high_weight - low_weight;
    std::array<uint8_t, 256> weights;
    if (arithmetic == Arithmetic::whole_numbers) {
        for (int code = 0; code < 256; ++code)
            weights[code] = code < low_thr ? low_weight
                            : code >= end  ? high_weight
                                           : low_weight + ko_qv_round_shift((code - low_thr) * rise, log2);
        return weights;
    }
    for (int code = 0; code < 256; ++code)
        weights[code] = code < low_thr ? low_weight
                        : code > end   ? high_weight
                                       : std::clamp(low_weight + (code - low_thr) * (rise >> log2), 0, 255);
    return weights;
}

static void scale_in_whole_numbers(const uint16_t (&target)[blocks_at_once], uint16_t (&red)[blocks_at_once],
                                   uint16_t (&green)[blocks_at_once], uint16_t (&blue)[blocks_at_once]) {
    static constexpr ko_qv_pwl_lut_reciprocal reciprocal;
    uint32_t ratio[blocks_at_once];
    for (int i = 0; i < blocks_at_once; ++i)
        ratio[i] = rounded<13>(1742 * red[i] + 5859 * green[i] + 591 * blue[i]);
    uint16_t factor[blocks_at_once];
    for (int i = 0; i < blocks_at_once; ++i)
        factor[i] = reciprocal.factor[ratio[i]], ratio[i] = reciprocal.at[ratio[i]];
    for (int i = 0; i < blocks_at_once; ++i) ratio[i] = rounded<11>(target[i] * ratio[i]) * factor[i];
    for (uint16_t* const channel : {red, green, blue})
        for (int i = 0; i < blocks_at_once; ++i)
            channel[i] = std::min<uint32_t>(rounded<7>(channel[i] * ratio[i]), 1023);
}

VECTOR_CODE void set_luminance(const RgbBlocks<uint8_t>& exposure, const YuvBlocks& composed,
                               const GammaCurves& gamma, Arithmetic arithmetic, RgbBlocks<uint16_t>& colour) {
    uint16_t targets[4][blocks_at_once];
    look_up(gamma.linear, composed.y, targets);
    for (int c = 0; c < 3; ++c) look_up(gamma.linear, exposure.c[c], colour.c[c]);
    for (int pixel = 0; pixel < 4; ++pixel)
        if (arithmetic == Arithmetic::whole_numbers)
            scale_in_whole_numbers(targets[pixel], colour.c[0][pixel], colour.c[1][pixel],
                                   colour.c[2][pixel]);
        else
            scale_to_luminance(targets[pixel], pixel, colour.c);
}

VECTOR_CODE static void blend(const RgbBlocks<uint16_t>& next, const uint8_t (&weight)[4][blocks_at_once],
                              RgbBlocks<uint16_t>& sum) {
    blend_colours(next.c, weight, sum.c);
}

namespace {
enum class Cover { none, part, all };
}

// How much the pixels of an exposure count, by their brightest channel. Weights fall from 255, and rise at
// the top alone, so that few blocks need the table.
VECTOR_CODE static Cover find_weights(const RgbBlocks<uint8_t>& exposure,
                                      const std::array<uint8_t, 256>& table,
                                      uint8_t (&weights)[4][blocks_at_once]) {
    const auto& c = exposure.c;
    uint8_t darkest = 255, brightest = 0;
    for (int pixel = 0; pixel < 4; ++pixel)
        for (int i = 0; i < blocks_at_once; ++i) {
            const uint8_t most = std::max({c[0][pixel][i], c[1][pixel][i], c[2][pixel][i]});
            darkest = std::min(darkest, most), brightest = std::max(brightest, most);
            weights[pixel][i] = most;
        }
    if (!table[darkest] && !table[brightest]) return Cover::none;
    if (table[brightest] == 255) return Cover::all;
    look_up(table, weights, weights);
    return Cover::part;
}

VECTOR_CODE static void to_codes(const GammaCurves& gamma, RgbBlocks<uint16_t>& light,
                                 RgbBlocks<uint8_t>& codes) {
    for (int c = 0; c < 3; ++c) {
        for (auto& levels : light.c[c])
            for (uint16_t& level : levels) level = std::min<uint16_t>(level, 1023);
        look_up(gamma.codes, light.c[c], codes.c[c]);
    }
}

void ko_qv_chroma_blend_host(std::span<const Nv12<const uint8_t>, 3> exposures,
                             const ChromaBlendSettings& settings, const GammaCurves& gamma,
                             Arithmetic arithmetic, Nv12<uint8_t> picture) {
    const std::array<uint8_t, 256> tables[] = {settings.stages[0].weights(arithmetic),
                                               settings.stages[1].weights(arithmetic)};
    // An odd last row shares its colour with the rows above, which another thread may be writing.
    const Nv12<const uint8_t> composed{picture.luma, exposures[0].chroma};
    parallel_for(blocks_down(picture), [&](int row) {
        for (int first = 0; first < blocks_across(picture); first += blocks_at_once) {
            // From the bright exposure down to the one that covers all before it
            RgbBlocks<uint8_t> codes[3];
            uint8_t weights[3][4][blocks_at_once];
            Cover cover[3] = {Cover::all};
            int lowest = 3;
            do {
                --lowest;
                to_rgb(load_blocks(exposures[lowest], first, row), arithmetic, codes[lowest]);
                if (lowest) cover[lowest] = find_weights(codes[lowest], tables[lowest - 1], weights[lowest]);
            } while (cover[lowest] != Cover::all);

            YuvBlocks blocks = load_blocks(composed, first, row);   // of which luma counts
            RgbBlocks<uint16_t> sum, next;
            set_luminance(codes[lowest], blocks, gamma, arithmetic, sum);
            for (int k = lowest + 1; k < 3; ++k) {
                if (cover[k] == Cover::none) continue;
                set_luminance(codes[k], blocks, gamma, arithmetic, next);
                blend(next, weights[k], sum);
            }
            to_codes(gamma, sum, codes[0]);
            to_yuv(codes[0], arithmetic, blocks);
            store_blocks(blocks, picture, first, row);
        }
    });
}

// How much more light an exposure got than the one before, in 256ths: 1 to 7 times
static int exposure_ratio(Nv12<const uint8_t> before, Nv12<const uint8_t> exposure,
                          const GammaCurves& gamma) {
    const Distribution green = ko_qv_calc_deghost_rgb_cdf(before)[1];
    const std::array<uint8_t, 256> match =
        ko_qv_histogram_match(green, ko_qv_calc_deghost_rgb_cdf(exposure)[1]);
    std::vector<float> ratios;
    for (int code = 1; code < 256; ++code) {
        const int light = gamma.linear[match[code]];
        if (light >= 1008) break;   // white tells nothing
        if (green[code] > green[code - 1]) ratios.push_back(light / std::max<float>(gamma.linear[code], 1));
    }
    if (ratios.empty()) return 7 * 256;
    const auto median = ratios.begin() + ratios.size() / 2;
    std::nth_element(ratios.begin(), median, ratios.end());
    return std::clamp(static_cast<int>(std::lround(*median * 256)), 256, 7 * 256);
}

void ko_qv_irradiance_map_creation(std::span<const Nv12<const uint8_t>> exposures,
                                   const ChromaBlendSettings& settings, const GammaCurves& gamma,
                                   Arithmetic arithmetic, const std::array<Plane<uint16_t>, 3>& map) {
    require(exposures.size() >= 1 && exposures.size() <= 3, "Unsupported number of frames!!!");
    int ratios[3];
    for (size_t k = 1; k < exposures.size(); ++k)
        ratios[k] = exposure_ratio(exposures[k - 1], exposures[k], gamma);
    const std::array<uint8_t, 256> tables[] = {settings.stages[0].weights(arithmetic),
                                               settings.stages[1].weights(arithmetic)};
    parallel_for(blocks_down(exposures[0]), [&](int row) {
        for (int first = 0; first < blocks_across(exposures[0]); first += blocks_at_once) {
            RgbBlocks<uint16_t> light, next;
            for (size_t k = 0; k < exposures.size(); ++k) {
                RgbBlocks<uint8_t> codes;
                to_rgb(load_blocks(exposures[k], first, row), arithmetic, codes);
                for (int c = 0; c < 3; ++c) look_up(gamma.linear, codes.c[c], k ? next.c[c] : light.c[c]);
                if (!k) continue;
                for (auto& channel : light.c)
                    for (auto& pixels : channel)
                        for (uint16_t& level : pixels)
                            level = std::min<uint32_t>(rounded<8>(uint32_t{level} * ratios[k]), 65535);
                uint8_t weights[4][blocks_at_once];
                const Cover cover = find_weights(codes, tables[k - 1], weights);
                if (cover == Cover::all) light = next;
                if (cover == Cover::part) blend(next, weights, light);
            }
            for (int c = 0; c < 3; ++c)
                for (int pixel = 0; pixel < 4; ++pixel) {
                    const int y = 2 * row + pixel / 2;
                    if (y >= map[c].height) continue;
                    uint16_t* const to = map[c].row(y);
                    for (int i = 0, x = 2 * first + pixel % 2; i < blocks_at_once && x < map[c].width;
                         ++i, x += 2)
                        to[x] = light.c[c][pixel][i];
                }
        }
    });
}
