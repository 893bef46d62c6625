#include "engines/merge/luma_fusion.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "scenes/picture.h"
#include "tests/support/same_samples.h"

namespace {
TEST(LumaFusion, TuningAndWeights) {
    const LumaBlendSettings defaults, tuned = ko_qv_luma_blend_tuning(255, 153, 153, 0),
                                      least = ko_qv_luma_blend_tuning(0, 0, 0, 255);
    EXPECT_EQ(tuned.highlight_knee_low, defaults.highlight_knee_low);
    EXPECT_EQ(tuned.highlight_knee_high, defaults.highlight_knee_high);
    EXPECT_EQ(tuned.shadows_weight, defaults.shadows_weight);
    EXPECT_EQ(least.highlight_knee_low, 152);
    EXPECT_EQ(least.highlight_knee_high, 208);
    EXPECT_EQ(least.sharpness, 32);

    const ExposureWeights weights(defaults);
    const struct {
        int level, dark, middle;
    } cases[] = {{0, 0, 3277},     {48, 0, 3277},     {72, 0, 5734},     {88, 0, 7372},
                 {96, 1638, 8191}, {108, 4096, 8191}, {128, 8191, 8191}, {255, 8191, 8191}};
    for (const auto& [level, dark, middle] : cases) {
        EXPECT_EQ(weights.dark[level], dark) << level;
        EXPECT_EQ(weights.middle[level], middle) << level;
    }
}

// Rows and whole pictures by the definition, in floating-point numbers
using Samples = std::vector<std::vector<double>>;
double at(const Samples& s, int x, int y) {
    return s[std::clamp(y, 0, int(s.size()) - 1)][std::clamp(x, 0, int(s[0].size()) - 1)];
}
Samples make(int width, int height, const std::function<double(int, int)>& formula) {
    Samples samples(height, std::vector<double>(width));
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) samples[y][x] = formula(x, y);
    return samples;
}
Samples reduced(const Samples& s) {
    const auto taps = [](const std::function<double(int)>& f) {
        return std::nearbyint((f(-2) + 4 * f(-1) + 6 * f(0) + 4 * f(1) + f(2)) / 16);
    };
    return make((s[0].size() + 1) / 2, (s.size() + 1) / 2, [&](int x, int y) {
        return taps([&](int i) {
            return taps(
                [&](int j) { return at(s, std::clamp<int>(2 * x + i, 0, s[0].size() - 1), 2 * y + j); });
        });
    });
}
Samples expanded(const Samples& s, int width, int height) {
    const auto taps = [](int position, const std::function<double(int)>& f) {
        const int i = position / 2;
        return std::nearbyint(position % 2 ? (4 * f(i) + 4 * f(i + 1)) / 8
                                           : (f(i - 1) + 6 * f(i) + f(i + 1)) / 8);
    };
    return make(width, height, [&](int x, int y) {
        return taps(x, [&](int i) { return taps(y, [&](int j) { return 4 * at(s, i, j); }); });
    });
}

TEST(LumaFusion, LevelsAreFusedByTheFormula) {
    for (const ZelSize size : {ZelSize{2, 2}, {5, 3}, {16, 8}, {33, 70}, {131, 40}}) {
        for (const int sharpness : {0, 200}) {
            const LumaBlendSettings settings = ko_qv_luma_blend_tuning(200, 100, 150, sharpness);
            const ExposureWeights weights(settings);
            std::mt19937 random(size.width);
            Image<uint8_t> exposures[3];
            std::vector<Samples> levels[3];
            const int smallest = std::max(int(std::log2(std::min(size.width, size.height))) - 1, 0);
            for (int i = 0; i < 3; ++i) {
                exposures[i] = picture_of<uint8_t>(
                    size, [&](int x, int) { return std::min<int>((x * 3 + random() % 90) << i >> 1, 255); });
                levels[i].push_back(
                    make(size.width, size.height, [&](int x, int y) { return exposures[i]->row(y)[x]; }));
                while (int(levels[i].size()) <= smallest) levels[i].push_back(reduced(levels[i].back()));
            }
            Samples result = {{0}}, none = result;
            for (int level = smallest; level >= 0; --level) {
                const int w = levels[0][level][0].size(), h = levels[0][level].size();
                const auto next = [&](int i) {
                    return expanded(level < smallest ? levels[i][level + 1] : none, w, h);
                };
                const Samples base = expanded(result, w, h), smaller[] = {next(0), next(1), next(2)};
                result = make(w, h, [&](int x, int y) {
                    const auto g = [&](int i) { return int(levels[i][level][y][x]); };
                    const auto detail = [&](int i) { return 4 * g(i) - smaller[i][y][x]; };
                    const double dark = weights.dark[g(0)], middle = weights.middle[g(1)];
                    const double sum = detail(0) * dark +
                                       detail(1) * std::nearbyint(middle * (8191 - dark) / 8192) +
                                       detail(2) * (8191 - middle);
                    const double gain =
                        level < std::min(settings.sharpen_levels, smallest) ? 16 + settings.sharpness : 16;
                    const double blended = std::nearbyint(std::nearbyint(sum / 8192) * gain / 16);
                    const double in_shade = (8191 - middle) / (8191 - weights.middle[0]);
                    const double least = std::floor(std::floor(g(1) * (8191 - dark) / 8192) * in_shade);
                    return std::clamp(std::nearbyint((base[y][x] + blended) / 4), least, 255.0);
                });
            }
            Image<uint8_t> out(size);
            ko_qv_luma_processing_host({exposures[0], exposures[1], exposures[2]}, weights,
                                       Arithmetic::single_precision, out);
            EXPECT_TRUE(
                same_samples(out, picture_of<uint8_t>(size, [&](int x, int y) { return result[y][x]; })))
                << size.width << ", " << sharpness;
        }
    }
}

// Something dark before a window: each level has weights of its own, by which it would end as black.
TEST(LumaFusion, ABarBeforeAWindowIsNotBlack) {
    constexpr ZelSize size{256, 192};
    const int window[] = {140, 255, 255}, bar[] = {5, 20, 60};
    Image<uint8_t> exposures[3];
    for (int i = 0; i < 3; ++i)
        exposures[i] =
            picture_of<uint8_t>(size, [&](int x, int) { return x >= 104 && x < 152 ? bar[i] : window[i]; });
    const ExposureWeights weights(ko_qv_luma_blend_tuning(255, 153, 153, 0));
    for (const Arithmetic arithmetic : {Arithmetic::single_precision, Arithmetic::whole_numbers}) {
        const Image<uint8_t> out(size);
        ko_qv_luma_processing_host({exposures[0], exposures[1], exposures[2]}, weights, arithmetic, out);
        for (int x = 104; x < 152; ++x) EXPECT_GE(out->row(96)[x], bar[1] - 1) << x;
    }
}
}
