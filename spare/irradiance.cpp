#include "spare/irradiance.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "core/blocks.h"
#include "core/error.h"
#include "core/numbers.h"
#include "engines/merge/chroma_blend.clh"
#include "engines/merge/deghost_settings.h"
#include "spare/dump.h"
#include "spare/histogram.h"
#include "zel/image/copy_convert/operations.h"

std::array<uint8_t, 256> weights_by_points(const ChromaBlendStage& stage) {
    const auto& [low_thr, high_thr, low_weight, high_weight] = stage;
    const int32_t codes[] = {0, low_thr, high_thr, 256},
                  points[] = {low_weight, low_weight, high_weight, high_weight};
    std::array<uint8_t, 256> weights;
    std::iota(weights.begin(), weights.end(), uint8_t{0});
    check(zelImgLutLinear_8u_c1(weights.data(), 256, weights.data(), 256, {256, 1}, points, codes, 4));
    return weights;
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

std::vector<ChromaBlendStage> ko_qv_chroma_blend_default_config(int exposures) {
    require(exposures >= 2 && exposures <= 5, "Unsupported number of frames!!!");
    std::vector<ChromaBlendStage> stages(exposures - 1, {230, 250, 255, 50});
    if (exposures == 3) stages[1] = {80, 120, 255, 0};
    return stages;
}

void ko_qv_irradiance_map_creation(std::span<const Nv12<const uint8_t>> exposures,
                                   std::span<const ChromaBlendStage> stages, const GammaCurves& gamma,
                                   Arithmetic arithmetic, const std::array<Plane<uint16_t>, 3>& map) {
    require(!exposures.empty() && exposures.size() <= 5 && exposures.size() <= stages.size() + 1,
            "Unsupported number of frames!!!");
    int ratios[5];
    ByteTable tables[4];
    for (size_t k = 1; k < exposures.size(); ++k) {
        const ChromaBlendStage& stage = stages[k - 1];
        ratios[k] = exposure_ratio(exposures[k - 1], exposures[k], gamma);
        tables[k - 1] =
            arithmetic == Arithmetic::whole_numbers ? stage.weights(arithmetic) : weights_by_points(stage);
    }
    for_samples(size_in_blocks(exposures[0]), [&](int first, int row) {
        uint16_t light[3][4][samples_at_once], next[3][4][samples_at_once];
        for (size_t k = 0; k < exposures.size(); ++k) {
            uint8_t codes[3][4][samples_at_once], weights[4][samples_at_once];
            load_rgb(const_nv12(exposures[k]), arithmetic, first, row, codes);
            const Cover cover = k ? find_weights(codes, &tables[k - 1], weights) : covers_all;
            look_up(gamma.linear, codes[0][0], cover == covers_all ? light[0][0] : next[0][0],
                    12 * samples_at_once);
            if (cover == covers_all) continue;
            for (auto& channel : light)
                for (auto& pixels : channel)
                    for (uint16_t& level : pixels)
                        level = std::min<uint32_t>(rounded<8>(uint32_t{level} * ratios[k]), 65535);
            if (cover == covers_part) blend_colours(next, weights, light);
        }
        for (int c = 0; c < 3; ++c)
            for (int pixel = 0; pixel < 4; ++pixel) {
                const int y = 2 * row + pixel / 2;
                if (y >= map[c].height) continue;
                uint16_t* const to = map[c].row(y);
                for (int i = 0, x = 2 * first + pixel % 2; i < samples_at_once && x < map[c].width;
                     ++i, x += 2)
                    to[x] = light[c][pixel][i];
            }
    });
    ko_qv_log_ppm16_frame("irradiance_map_16bit_final", {map[0], map[1], map[2]});
}
