#include <cmath>

#include "tests/support/every_level.h"
#include "tests/zel/image/copy_convert/copy_convert_cases.h"
#include "zel/core/mxcsr.h"
#include "zel/image/copy_convert/look_up.h"

// Levels in ascending order, also beyond the samples
TEST_P(EveryLevel, TablesMapEveryValue) {
    const int levels[] = {-10, 5, 5, 100, 230, 60000, 70000}, values[] = {40, 9, 90000, -3, 150, 33, 1};
    const auto interval = [&](int a) { return int(std::upper_bound(levels, levels + 7, a) - levels) - 1; };
    const auto line = [&](int a) {
        const int k = interval(a);
        const double part = double(a - levels[k]) / (levels[k + 1] - levels[k]);
        return saturate<uint8_t>(std::floor(values[k] + 0.5 + part * (values[k + 1] - values[k])));
    };
    const auto* v = values;
    const auto* l = levels;
    expect_formula_for_every_value(
        OneSourceCase<uint8_t>{"Lut_8u", with(zelImgLut_8u_c1, v, l, 7),
                               [&](int a) { return saturate<uint8_t>(values[interval(a)]); }});
    expect_formula_for_every_value(
        OneSourceCase<uint16_t>{"Lut_16u", with(zelImgLut_16u_c1, v, l, 7),
                                [&](int a) { return saturate<uint16_t>(values[interval(a)]); }});
    expect_formula_for_every_value(
        OneSourceCase<uint8_t>{"LutLinear_8u", with(zelImgLutLinear_8u_c1, v, l, 7), line});
    expect_formula_for_every_value(OneSourceCase<uint8_t>{"Lut_8u", with(zelImgLut_8u_c1, v, l + 1, 3),
                                                          [&](int a) { return a < 5 || a >= 100 ? a : 9; }});
    expect_formula(OneSourceCase<uint8_t>{"Lut_8u", with(zelImgLut_8u_c1, v, l + 1, 3),
                                          [&](int a) { return a < 5 || a >= 100 ? a : 9; }});

    const int beyond[] = {0, 300, 400}, peak[] = {0, 100, 0}, extremes[] = {INT32_MIN, INT32_MAX};
    uint8_t last = 255;
    ASSERT_EQ(zelImgLutLinear_8u_c1(&last, 1, &last, 1, {1, 1}, peak, beyond, 3), zelStsNoErr);
    EXPECT_EQ(last, 85);
    ASSERT_EQ(zelImgLutLinear_8u_c1(&last, 1, &last, 1, {1, 1}, extremes, extremes, 2), zelStsNoErr);
    EXPECT_EQ(last, 85);

    const auto refused = [&](uint8_t* src, int step, ZelSize roi, int count) {
        return zelImgLut_8u_c1(src, step, &last, 1, roi, values, levels, count);
    };
    EXPECT_EQ(refused(nullptr, 0, {0, 1}, 1), zelStsNullPtrErr);
    EXPECT_EQ(refused(&last, 0, {0, 1}, 1), zelStsSizeErr);
    EXPECT_EQ(refused(&last, 0, {1, 1}, 1), zelStsStepErr);
    EXPECT_EQ(refused(&last, 1, {1, 1}, 1), zelStsLUTNofLevelsErr);
}

TEST_P(EveryLevel, BytesAreLookedUpAsNumbersOf16Bits) {
    std::array<uint16_t, 256> table;
    for (int i = 0; i < 256; ++i) table[i] = static_cast<uint16_t>(65535 - 251 * i);
    const auto look_up = [&](const uint8_t* src, uint16_t* dst, int count) {
        zelLookUp_8u16u(table.data(), src, dst, count);
        return zelStsNoErr;
    };
    const OneSourceCase<uint8_t, uint16_t> c{"LookUp_8u16u", rows_of<uint8_t, uint16_t>(look_up),
                                             [&](int a) { return table[a]; }};
    expect_formula(c);
    expect_formula_for_every_value(c);
}

TEST_P(EveryLevel, ColorTwistsRoundTheWeightedSum) {
    const auto twist = [](std::array<int16_t, 3> pixel, const float(&matrix)[12]) {
        const int16_t* const src[] = {&pixel[0], &pixel[1], &pixel[2]};
        std::array<int16_t, 3> out;
        int16_t* const dst[] = {&out[0], &out[1], &out[2]};
        const uint32_t before = zelSetMxcsrRounding(zelMxcsrTowardZero);
        EXPECT_EQ(zelImgColorTwist_16s_p3(src, 2, dst, 2, {1, 1}, matrix), zelStsNoErr);
        EXPECT_EQ(zelGetMxcsr() & zelMxcsrRounding, zelMxcsrTowardZero);
        zelSetMxcsr(before);
        return out;
    };
    using Pixel = std::array<int16_t, 3>;
    EXPECT_EQ(twist({19209, 19253, 4931}, {1.1f, 0.1f, 0.3f, 0, 0, 0, 0, 2.5f, 0, 0, 0, -3.5f}),
              Pixel({24534, 2, -4}));
    EXPECT_EQ(twist({20000, -20000, 7232}, {2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 1, -40000}),
              Pixel({32767, -32768, -32768}));
    const int16_t of_nan = GetParam() == zelCpuLevelPortable ? 0 : 32767;
    EXPECT_EQ(twist({-32768, 32767, 5}, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, NAN, 0}),
              Pixel({-32768, 32767, of_nan}));

    const float weights[] = {0.299f, 0.587f, 0.114f, 0,         -0.16874f, -0.33126f,
                             0.5f,   0,      0.5f,   -0.41869f, -0.08131f, 0};
    for (int width = 1; width < 70; ++width) {
        std::vector<int16_t> planes(3 * width), before;
        Noise random(width);
        for (int16_t& sample : planes) sample = random.sample<int16_t>();
        before = planes;
        int16_t* const places[] = {&planes[0], &planes[width], &planes[2 * width]};
        ASSERT_EQ(zelImgColorTwist_16s_p3(places, 2 * width, places, 2 * width, {width, 1}, weights),
                  zelStsNoErr);
        for (int i = 0; i < 3 * width; ++i) {
            const float* const w = weights + i / width * 4;
            const int x = i % width;
            ASSERT_NEAR(planes[i], w[0] * before[x] + w[1] * before[width + x] + w[2] * before[2 * width + x],
                        0.51);
        }
    }
}

TEST_P(EveryLevel, YuvBecomesRgb) {
    const int half = GetParam() == zelCpuLevelPortable ? 32768 : 0;
    for (int width = 2; width < 140; ++width) {
        const ZelSize size{width, 5};
        const Image<uint8_t> luma = noise<uint8_t>(size, 1), u = noise<uint8_t>({width / 2, 2}, 2),
                             v = noise<uint8_t>({width / 2, 2}, 3);
        std::vector<uint8_t> rgb(3 * 5 * width, 77);
        const uint8_t* const src[] = {luma->data, u->data, v->data};
        uint8_t* const dst[] = {&rgb[0], &rgb[5 * width], &rgb[10 * width]};
        const int steps[] = {luma->stride, u->stride, v->stride};
        ASSERT_EQ(zelImgYuv420ToRgb_8u_p3(src, steps, dst, width, size), zelStsDoubleSize);
        for (int y = 0; y < 5; ++y)
            for (int x = 0; x < width; ++x) {
                int expected[] = {77, 77, 77};
                if (y < 4 && x < width / 2 * 2) {
                    const int from = 65536 * luma->row(y)[x], du = u->row(y / 2)[x / 2] - 128,
                              dv = v->row(y / 2)[x / 2] - 128;
                    const int exact[] = {from + 74711 * dv + half, from - 38076 * dv - 25821 * du,
                                         from + 133169 * du + half};
                    for (int c = 0; c < 3; ++c) expected[c] = std::clamp(exact[c] >> 16, 0, 255);
                }
                for (int c = 0; c < 3; ++c) ASSERT_EQ(dst[c][y * width + x], expected[c]) << x << ", " << y;
            }
    }
    uint8_t sample = 0;
    const uint8_t* const src[] = {&sample, &sample, nullptr};
    uint8_t* const dst[] = {&sample, &sample, &sample};
    const int steps[] = {1, 1, 1};
    EXPECT_EQ(zelImgYuv420ToRgb_8u_p3(src, nullptr, dst, 1, {0, 1}), zelStsNullPtrErr);
    EXPECT_EQ(zelImgYuv420ToRgb_8u_p3(src, steps, dst, 1, {0, 1}), zelStsSizeErr);
    EXPECT_EQ(zelImgYuv420ToRgb_8u_p3(src, steps, dst, 1, {1, 1}), zelStsNullPtrErr);
}
