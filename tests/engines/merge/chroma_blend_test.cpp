#include "engines/merge/chroma_blend.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "core/blocks.h"
#include "scenes/picture.h"
#include "scenes/room.h"
#include "tests/support/same_samples.h"

namespace {
TEST(GammaCurves, HaveTheirValues) {
    const GammaCurves bt709;
    for (const auto& [light, code] : {std::pair{4, 5},
                                      {18, 20},
                                      {19, 21},
                                      {64, 55},
                                      {256, 125},
                                      {512, 181},
                                      {1011, 254},
                                      {1012, 255},
                                      {1023, 255}})
        EXPECT_EQ(bt709.codes[light], code) << light;
    for (const auto& [code, light] :
         {std::pair{10, 9}, {20, 18}, {21, 19}, {64, 80}, {128, 266}, {192, 577}, {255, 1016}})
        EXPECT_EQ(bt709.linear[code], light) << code;

    // Each code leads to the last light that has it, or one below it.
    std::vector<uint16_t> table = srgb_table();
    const GammaCurves srgb(table);
    for (int code = 0; code < 256; ++code) {
        int last = 0;
        for (int i = 0; i < 1024; ++i)
            if (table[i] <= code) last = i;
        EXPECT_EQ(srgb.linear[code], last) << code;
    }
    table[1000] = 300;
    EXPECT_EQ(GammaCurves(table).codes[1000], 255);
}

TEST(ChromaBlend, TuningAndWeights) {
    const struct {
        int tuning, low, weight;
    } cases[] = {{0, 242, 125},  {50, 234, 100}, {149, 218, 75},
                 {195, 186, 50}, {249, 122, 25}, {250, 122, 0}};
    for (const auto& [tuning, low, weight] : cases) {
        const ChromaBlendStage stage = ChromaBlendSettings(tuning, tuning).stages[0];
        EXPECT_EQ(stage.low_thr, low) << tuning;
        EXPECT_EQ(stage.high_weight, weight) << tuning;
    }
    const ChromaBlendSettings defaults(195, 95);
    const struct {
        int stage, code, weight, in_whole_numbers;
    } masks[] = {{0, 0, 255, 255}, {0, 234, 255, 255}, {0, 235, 242, 242}, {0, 242, 151, 153},
                 {0, 250, 47, 50}, {0, 251, 50, 50},   {1, 80, 255, 255},  {1, 81, 247, 247},
                 {1, 111, 7, 8},   {1, 112, 0, 0},     {1, 113, 0, 0}};
    for (const auto& [stage, code, weight, in_whole_numbers] : masks) {
        EXPECT_EQ(defaults.stages[stage].weights(Arithmetic::single_precision)[code], weight) << code;
        EXPECT_EQ(defaults.stages[stage].weights(Arithmetic::whole_numbers)[code], in_whole_numbers) << code;
    }

    // A wide transition is as even as a narrow one.
    for (int saturation = 0; saturation < 256; saturation += 50)
        for (int width = 0; width < 256; width += 50) {
            const ChromaBlendStage stage = ChromaBlendSettings(saturation, width).stages[0];
            const auto weights = stage.weights(Arithmetic::single_precision),
                       whole = stage.weights(Arithmetic::whole_numbers);
            for (int code = 0; code < 256; ++code)
                EXPECT_NEAR(weights[code], whole[code], 4) << saturation << ", " << width << ": " << code;
        }
}

// Red and blue light looks darker than green. The first two are dark themselves: nearly all of their light is
// in one channel.
TEST(ChromaBlend, RedAndBlueStayAsTheyAre) {
    for (const auto& [y, u, v] :
         {std::array{9, 123, 143}, {3, 143, 126}, {76, 85, 255}, {29, 255, 107}, {60, 160, 160}}) {
        Nv12Image picture = flat({8, 8}, y);
        for (int row = 0; row < 4; ++row)
            for (int x = 0; x < 8; ++x) picture.chroma->row(row)[x] = x % 2 ? v : u;
        const std::array<Nv12<const uint8_t>, 3> exposures{picture, picture, picture};
        for (const Arithmetic arithmetic : {Arithmetic::single_precision, Arithmetic::whole_numbers}) {
            const Nv12Image composed = flat({8, 8}, y);
            ko_qv_chroma_blend_host(exposures, ChromaBlendSettings(195, 95), GammaCurves(), arithmetic,
                                    composed);
            EXPECT_NEAR(composed.luma->row(2)[4], y, 3);
            EXPECT_NEAR(composed.chroma->row(2)[4], u, 7) << y;
            EXPECT_NEAR(composed.chroma->row(2)[5], v, 7) << y;
        }
    }
}

// By the curve that most pictures have, grass at night must not get grey stains where it is a little darker.
TEST(ChromaBlend, DarkColoursFadeEvenly) {
    const std::vector<uint16_t> table = srgb_table();
    int last = 0;
    for (int y = 40; y >= 1; --y) {
        Nv12Image picture = flat({8, 8}, y);
        for (int row = 0; row < 4; ++row)
            for (int x = 0; x < 8; ++x) picture.chroma->row(row)[x] = x % 2 ? 128 : 128 - y / 2;
        const Nv12Image composed = flat({8, 8}, y);
        const std::array<Nv12<const uint8_t>, 3> exposures{picture, picture, picture};
        ko_qv_chroma_blend_host(exposures, ChromaBlendSettings(195, 95), GammaCurves(table),
                                Arithmetic::single_precision, composed);
        const int u = composed.chroma->row(2)[4];
        if (y < 40) EXPECT_NEAR(u, last, 3) << y;
        last = u;
    }
}

// One pixel by the definition: the composed luma's code and three exposures give a colour.
std::array<int, 3> blended(int luma, const int (&exposures)[3][3], const GammaCurves& gamma,
                           Arithmetic arithmetic) {
    const bool is_whole = arithmetic == Arithmetic::whole_numbers;
    const ChromaBlendSettings settings(195, 95);
    const auto rounded = [](float v) { return static_cast<int>(std::nearbyint(v)); };
    const int target = gamma.linear[luma];
    std::array<int, 3> sum{}, colour;
    for (int k = 0; k < 3; ++k) {
        const int r = gamma.linear[exposures[k][0]], g = gamma.linear[exposures[k][1]],
                  b = gamma.linear[exposures[k][2]];
        const auto [red, green, blue] = exposures[k];
        const int light = gamma.linear[std::nearbyint((77 * red + 150 * green + 29 * blue) / 256.0)];
        const double ratio = std::min(rounded(target * 1024.0f / std::max(light, 1)), 65535);
        colour = {r, g, b};
        const int brightest = std::max({exposures[k][0], exposures[k][1], exposures[k][2]});
        const int code = k ? settings.stages[k - 1].weights(arithmetic)[brightest] : 255;
        const int weight = code == 255 ? 256 : code;
        if (is_whole) {
            const int bits = light <= 2 ? 0 : light <= 4 ? 1 : light <= 8 ? 2 : light <= 16 ? 3 : 4;
            const double reciprocal = std::min(std::round(std::exp2(14 + bits) / light), 16383.0),
                         scale = std::nearbyint(target * reciprocal / 2048);
            for (int& c : colour) c = std::min(std::nearbyint(c * scale / std::exp2(3 + bits)), 1023.0);
        }
        for (int c = 0; c < 3; ++c) {
            if (!is_whole) {
                const int coloured = std::nearbyint(colour[c] * ratio / 1024), most = std::max({r, g, b});
                colour[c] = coloured + std::floor((target - coloured) * (8 - std::min(most, 8)) / 8.0);
            }
            sum[c] += int(std::nearbyint(colour[c] * weight / 256.0)) -
                      int(std::nearbyint(sum[c] * weight / 256.0));
        }
    }
    for (int& c : sum) c = gamma.codes[std::min(c, 1023)];
    return sum;
}

TEST(ChromaBlend, PixelsAreBlendedByTheFormula) {
    const GammaCurves gamma;
    for (int width = 2; width < 300; width += 16) {
        const Arithmetic arithmetic = width % 32 ? Arithmetic::single_precision : Arithmetic::whole_numbers;
        std::mt19937 random(width);
        const ZelSize size{width, 3};
        std::array<Nv12Image, 3> frames;
        Nv12Image picture = flat(size, 0);
        picture.luma = picture_of<uint8_t>(size, [&](int, int) { return random(); });
        for (Nv12Image& frame : frames) {
            frame = Nv12Image(size);
            frame.luma = picture_of<uint8_t>(size, [&](int, int) { return random(); });
            frame.chroma =
                picture_of<uint8_t>({width / 2 * 2, 1}, [&](int, int) { return 100 + random() % 56; });
        }
        // All pixels of a block, so that its chroma can be told
        const auto block = [&](int i, int row) {
            uint8_t rgb[3][3][4][samples_at_once], out[3][4][samples_at_once];
            YuvBlocks composed, result;
            load_blocks(const_nv12(picture), i, row, &composed);
            for (int k = 0; k < 3; ++k) load_rgb(const_nv12(frames[k]), arithmetic, i, row, rgb[k]);
            for (int pixel = 0; pixel < 4; ++pixel) {
                int exposures[3][3];
                for (int k = 0; k < 3; ++k)
                    for (int c = 0; c < 3; ++c) exposures[k][c] = rgb[k][c][pixel][0];
                const auto colour = blended(composed.y[pixel][0], exposures, gamma, arithmetic);
                for (int c = 0; c < 3; ++c) out[c][pixel][0] = colour[c];
            }
            to_yuv(out, arithmetic, &result);
            return result;
        };
        Nv12Image expected(size);
        for (int row = 0; row < 2; ++row)
            for (int i = 0; i < (width + 1) / 2; ++i) {
                const YuvBlocks result = block(i, row);
                for (int pixel = 0; pixel < 4; ++pixel) {
                    const int x = 2 * i + pixel % 2, y = 2 * row + pixel / 2;
                    if (x < width && y < 3) expected.luma->row(y)[x] = result.y[pixel][0];
                }
                if (row == 0 && i < width / 2) {
                    expected.chroma->row(0)[2 * i] = result.u[0];
                    expected.chroma->row(0)[2 * i + 1] = result.v[0];
                }
            }
        const std::array<Nv12<const uint8_t>, 3> exposures{frames[0], frames[1], frames[2]};
        ko_qv_chroma_blend_host(exposures, ChromaBlendSettings(195, 95), gamma, arithmetic, picture);
        EXPECT_TRUE(same_samples(picture.luma, expected.luma)) << width;
        EXPECT_TRUE(same_samples(picture.chroma, expected.chroma)) << width;
    }
}

TEST(ChromaBlend, ReciprocalsKeepTheirPrecision) {
    constexpr ko_qv_pwl_lut_reciprocal reciprocal;
    for (const auto& [divisor, value] : {std::pair{0, 16383},
                                         {1, 16383},
                                         {2, 8192},
                                         {3, 10923},
                                         {5, 13107},
                                         {17, 15420},
                                         {100, 2621},
                                         {1024, 256}})
        EXPECT_EQ(reciprocal.at[divisor], value) << divisor;
}
}
