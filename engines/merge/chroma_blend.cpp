#include "engines/merge/chroma_blend.h"

#include <algorithm>
#include <bit>

#include "core/numbers.h"
#include "core/vector_code.h"
#include "platform/parallel.h"

ChromaBlendSettings::ChromaBlendSettings(int highlights_sat, int transient_width)
    : stages{{0, 250, 255, 0}, {80, 120, 255, 0}} {
    constexpr int weights[] = {125, 100, 75, 50, 25, 0}, widths[] = {8, 16, 32, 64, 128, 128};
    stages[0].high_weight = weights[highlights_sat / 50];
    stages[0].low_thr = stages[0].high_thr - widths[transient_width / 50];
}

std::array<uint8_t, 256> ChromaBlendStage::weights() const {
    const int log2 = std::bit_width(static_cast<unsigned>(high_thr - low_thr)) - 1;
    const int slope = (high_weight - low_weight) >> log2;
    std::array<uint8_t, 256> weights;
    for (int code = 0; code < 256; ++code)
        weights[code] = code < low_thr ? low_weight
                        : code > low_thr + (1 << log2)
                            ? high_weight
                            : std::clamp(low_weight + (code - low_thr) * slope, 0, 255);
    return weights;
}

ALSO_FOR_AVX2 void set_luminance(const RgbBlocks<uint8_t>& exposure, const YuvBlocks& composed,
                                 const GammaCurves& gamma, RgbBlocks<uint16_t>& colour) {
    uint16_t targets[4][blocks_at_once];
    look_up(gamma.linear, composed.y, targets);
    for (int c = 0; c < 3; ++c) look_up(gamma.linear, exposure.c[c], colour.c[c]);
    for (int pixel = 0; pixel < 4; ++pixel) {
        const auto& target = targets[pixel];
        const auto &red = colour.c[0][pixel], &green = colour.c[1][pixel], &blue = colour.c[2][pixel];
        uint16_t ratio[blocks_at_once];     // in 1024ths
        uint16_t is_dark[blocks_at_once];   // hardly any light has no colour: 0xFFFF, else 0
        for (int i = 0; i < blocks_at_once; ++i) {
            const float luminance =
                0.212646484375f * red[i] + 0.7152099609375f * green[i] + 0.0721435546875f * blue[i];
            ratio[i] = std::min(round_to_int(target[i] * 1024.0f / std::max(luminance, 0.25f)), 65535);
            is_dark[i] = -(std::max({red[i], green[i], blue[i]}) < 8);
        }
        for (int c = 0; c < 3; ++c)
            for (int i = 0; i < blocks_at_once; ++i) {
                const uint16_t channel = rounded<10>(uint32_t{colour.c[c][pixel][i]} * ratio[i]);
                colour.c[c][pixel][i] = (channel & ~is_dark[i]) | (target[i] & is_dark[i]);
            }
    }
}

ALSO_FOR_AVX2 static void blend(const RgbBlocks<uint16_t>& next, const uint8_t (&weight)[4][blocks_at_once],
                                RgbBlocks<uint16_t>& sum) {
    for (int c = 0; c < 3; ++c)
        for (int pixel = 0; pixel < 4; ++pixel)
            for (int i = 0; i < blocks_at_once; ++i)
                sum.c[c][pixel][i] += rounded<8>(uint32_t{next.c[c][pixel][i]} * weight[pixel][i]) -
                                      rounded<8>(uint32_t{sum.c[c][pixel][i]} * weight[pixel][i]);
}

namespace {
// How much the pixels of an exposure count, by their brightest channel
struct Weights {
    uint8_t of[4][blocks_at_once];
    uint8_t least = 255, most = 0;   // bits that all or any of them have
};
}

ALSO_FOR_AVX2 static void find_weights(const RgbBlocks<uint8_t>& exposure,
                                       const std::array<uint8_t, 256>& table, Weights& weights) {
    const auto& c = exposure.c;
    for (int pixel = 0; pixel < 4; ++pixel)
        for (int i = 0; i < blocks_at_once; ++i)
            weights.of[pixel][i] = std::max({c[0][pixel][i], c[1][pixel][i], c[2][pixel][i]});
    look_up(table, weights.of, weights.of);
    for (const auto& pixels : weights.of)
        for (const uint8_t weight : pixels) weights.least &= weight, weights.most |= weight;
}

void ko_qv_chroma_blend_host(std::span<const Nv12<const uint8_t>, 3> exposures,
                             const ChromaBlendSettings& settings, const GammaCurves& gamma,
                             Nv12<uint8_t> picture) {
    const std::array<uint8_t, 256> tables[] = {settings.stages[0].weights(), settings.stages[1].weights()};
    // An odd last row shares its colour with the rows above, which another thread may be writing.
    const Nv12<const uint8_t> composed{picture.luma, exposures[0].chroma};
    parallel_for(blocks_down(picture), [&](int row) {
        for (int first = 0; first < blocks_across(picture); first += blocks_at_once) {
            RgbBlocks<uint8_t> codes[3];
            for (int k = 0; k < 3; ++k) to_rgb(load_blocks(exposures[k], first, row), codes[k]);
            Weights weights[3];
            int covering = 0;   // the last exposure with a full weight everywhere hides the ones before
            for (int k = 1; k < 3; ++k) {
                find_weights(codes[k], tables[k - 1], weights[k]);
                if (weights[k].least == 255) covering = k;
            }

            YuvBlocks blocks = load_blocks(composed, first, row);   // of which luma counts
            RgbBlocks<uint16_t> sum, next;
            set_luminance(codes[covering], blocks, gamma, sum);
            for (int k = covering + 1; k < 3; ++k) {
                if (!weights[k].most) continue;
                set_luminance(codes[k], blocks, gamma, next);
                blend(next, weights[k].of, sum);
            }
            for (int c = 0; c < 3; ++c) {
                for (auto& levels : sum.c[c])
                    for (uint16_t& level : levels) level = std::min<uint16_t>(level, 1023);
                look_up(gamma.codes, sum.c[c], codes[0].c[c]);
            }
            to_yuv(codes[0], blocks);
            store_blocks(blocks, picture, first, row);
        }
    });
}
