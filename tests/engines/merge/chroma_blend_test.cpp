#include "engines/merge/chroma_blend.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "scenes/picture.h"
#include "scenes/room.h"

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
    const auto first = defaults.stages[0].weights(), second = defaults.stages[1].weights();
    for (const auto& [code, weight] :
         {std::pair{0, 255}, {234, 255}, {235, 242}, {250, 47}, {251, 50}, {255, 50}})
        EXPECT_EQ(first[code], weight) << code;
    for (const auto& [code, weight] : {std::pair{80, 255}, {81, 247}, {112, 0}, {113, 0}})
        EXPECT_EQ(second[code], weight) << code;
}

// They reflect hardly any light, but all of it in one channel.
TEST(ChromaBlend, DarkRedAndBlueStayColourful) {
    for (const auto& [y, u, v] : {std::array{9, 123, 143}, {3, 143, 126}}) {
        Nv12Image picture = flat({8, 8}, y);
        for (int row = 0; row < 4; ++row)
            for (int x = 0; x < 8; ++x) picture.chroma->row(row)[x] = x % 2 ? v : u;
        Nv12Image composed = flat({8, 8}, y);
        const std::array<Nv12<const uint8_t>, 3> exposures{picture, picture, picture};
        ko_qv_chroma_blend_host(exposures, ChromaBlendSettings(195, 95), GammaCurves(), composed);
        EXPECT_NEAR(composed.chroma->row(2)[4], u, 7) << y;
        EXPECT_NEAR(composed.chroma->row(2)[5], v, 7) << y;
    }
}

// One pixel by the definition: the composed luma's code and three exposures give a colour.
std::array<int, 3> blended(int luma, const int (&exposures)[3][3], const GammaCurves& gamma) {
    const ChromaBlendSettings settings(195, 95);
    const auto rounded = [](float v) { return static_cast<int>(std::nearbyint(v)); };
    const int target = gamma.linear[luma];
    std::array<int, 3> sum{}, colour;
    for (int k = 0; k < 3; ++k) {
        const int r = gamma.linear[exposures[k][0]], g = gamma.linear[exposures[k][1]],
                  b = gamma.linear[exposures[k][2]];
        const float luminance = 0.212646484375f * r + 0.7152099609375f * g + 0.0721435546875f * b;
        const double ratio = std::min(rounded(target * 1024.0f / std::max(luminance, 0.25f)), 65535);
        colour = {r, g, b};
        const int brightest = std::max({exposures[k][0], exposures[k][1], exposures[k][2]});
        const int weight = k ? settings.stages[k - 1].weights()[brightest] : 256;
        for (int c = 0; c < 3; ++c) {
            colour[c] = std::max({r, g, b}) >= 8 ? int(std::nearbyint(colour[c] * ratio / 1024)) : target;
            sum[c] += int(std::nearbyint(colour[c] * weight / 256.0)) -
                      int(std::nearbyint(sum[c] * weight / 256.0));
        }
    }
    for (int& c : sum) c = gamma.codes[std::min(c, 1023)];
    return sum;
}

TEST(ChromaBlend, PixelsAreBlendedByTheFormula) {
    const GammaCurves gamma;
    for (int width = 2; width < 300; width += 33) {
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
            YuvBlocks yuv[3];
            RgbBlocks<uint8_t> rgb[3], out;
            const YuvBlocks composed = load_blocks(picture, i, row);
            for (int k = 0; k < 3; ++k) yuv[k] = load_blocks(frames[k], i, row), to_rgb(yuv[k], rgb[k]);
            for (int pixel = 0; pixel < 4; ++pixel) {
                int exposures[3][3];
                for (int k = 0; k < 3; ++k)
                    for (int c = 0; c < 3; ++c) exposures[k][c] = rgb[k].c[c][pixel][0];
                const auto colour = blended(composed.y[pixel][0], exposures, gamma);
                for (int c = 0; c < 3; ++c) out.c[c][pixel][0] = colour[c];
            }
            YuvBlocks result;
            to_yuv(out, result);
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
        ko_qv_chroma_blend_host(exposures, ChromaBlendSettings(195, 95), gamma, picture);
        EXPECT_TRUE(picture.luma == expected.luma) << width;
        EXPECT_TRUE(picture.chroma == expected.chroma) << width;
    }
}
}
