#include "zel/image/arith/uncalled.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace {
TEST(UncalledArithmetic, FillsRepeatTheirPixel) {
    const uint16_t pixel[3] = {1, 2, 3};
    std::vector<uint16_t> found(14);
    zelImgSet_16u_c3(pixel, found.data(), 14, {2, 2});
    EXPECT_EQ(found, (std::vector<uint16_t>{1, 2, 3, 1, 2, 3, 0, 1, 2, 3, 1, 2, 3, 0}));
}

TEST(UncalledArithmetic, AccumulationRoundsAfterEachStep) {
    const int8_t lowest = -128, highest = 127;
    const uint8_t one = 1;
    const uint16_t white = 65535;
    const float third = 1 / 3.f;
    float sum = 0.5f;
    ZelAccumulate<int8_t>::add(&lowest, 1, &sum, 4, {1, 1});
    EXPECT_EQ(sum, -127.5f);
    ZelAccumulate<int8_t>::add_product(&lowest, 1, &highest, 1, &(sum = 0), 4, {1, 1});
    EXPECT_EQ(sum, -16256);
    ZelAccumulate<uint16_t>::add_square(&white, 2, &(sum = 0), 4, {1, 1});
    EXPECT_EQ(sum, 0x1p32f - 0x1p17f);
    ZelAccumulate<float>::add_square(&third, 4, &(sum = -third * third), 4, {1, 1});
    EXPECT_EQ(sum, 0);
    ZelAccumulate<uint8_t>::approach(&one, 1, &(sum = 0x1p25f), 4, {1, 1}, 1);
    EXPECT_EQ(sum, 0);
}

TEST(UncalledArithmetic, SquaresAreScaledLikeAllOthers) {
    const uint8_t bytes[] = {0, 1, 6, 182, 255};
    uint8_t found[5];
    zelVecSqr_8u_sfs(bytes, found, 5, 3);
    EXPECT_EQ(std::vector<uint8_t>(found, found + 5), (std::vector<uint8_t>{0, 0, 4, 255, 255}));

    const struct {
        ZelComplex16s number;
        int scale;
        ZelComplex16s square;
    } cases[] = {
        {{3, 4}, 0, {-7, 24}},
        {{-32768, -32768}, 0, {0, 32767}},
        {{0, -32768}, 16, {-16384, 0}},
        {{1, 2}, 1, {-2, 2}},
        {{5, 3}, 2, {4, 8}},
        {{0, 1}, -16, {-32768, 0}},
        {{-32768, -32768}, 31, {0, 1}},
    };
    for (const auto& c : cases) {
        ZelComplex16s square;
        zelVecSqr_16sc_sfs(&c.number, &square, 1, c.scale);
        EXPECT_EQ(square.re, c.square.re) << c.number.re << ", " << c.number.im << ", scale " << c.scale;
        EXPECT_EQ(square.im, c.square.im) << c.number.re << ", " << c.number.im << ", scale " << c.scale;
    }
    std::complex<float> number{3, -0.5f};
    zelVecSqr_32fc(&number, &number, 1);
    EXPECT_EQ(number, (std::complex<float>{8.75f, -3}));
}

// Beside the square of a half, 1 decides: 64-bit numbers need all of their bits for it.
TEST(UncalledArithmetic, RootsOfIntegersAreExact) {
    for (int64_t whole : {0, 1, 2, 1000, 32765, 32766})
        for (int scale : {1, 2, 10, 15, 16}) {
            const int64_t half = (2 * whole + 1) << (scale - 1);
            const int64_t squares[] = {half * half - 1, half * half, half * half + 1, -4};
            int16_t found[4];
            EXPECT_EQ(zelVecSqrt_64s16s_sfs(squares, found, 4, scale), 1);
            EXPECT_EQ(zelVecSqrt_64s16s_sfs(squares, found, 3, scale), 0);
            EXPECT_EQ(found[0], whole) << squares[0] << ", scale " << scale;
            EXPECT_EQ(found[1], whole + whole % 2) << squares[1] << ", scale " << scale;
            EXPECT_EQ(found[2], whole + 1) << squares[2] << ", scale " << scale;
            EXPECT_EQ(found[3], 0);
        }
    const int16_t numbers[] = {-1, 0, 2, 32767};
    int16_t found[4];
    EXPECT_EQ(zelVecSqrt_16s_sfs(numbers, found, 4, -3), 1);
    EXPECT_EQ(std::vector<int16_t>(found, found + 4), (std::vector<int16_t>{0, 0, 11, 1448}));
    const int32_t largest = INT32_MAX;
    EXPECT_EQ(zelVecSqrt_32s16s_sfs(&largest, found, 1, 1), 0);
    EXPECT_EQ(found[0], 23170);
}

TEST(UncalledArithmetic, RootsOfFloatsReportNegativeNumbers) {
    const double numbers[] = {-0.0, 2, NAN, -1};
    double roots[4];
    EXPECT_EQ(zelVecSqrt_64f(numbers, roots, 3), 0);
    EXPECT_EQ(zelVecSqrt_64f(numbers, roots, 4), 1);
    EXPECT_TRUE(std::signbit(roots[0]));
    EXPECT_EQ(roots[1], std::sqrt(2.0));
}

TEST(UncalledArithmetic, ComplexRootsArePrincipalRoots) {
    const ZelComplex16s integers[] = {{0, 0}, {-4, 0}, {0, -200}, {-32768, -32768}, {32767, 0}};
    const ZelComplex16s expected[] = {{0, 0}, {0, 2}, {10, -10}, {82, -199}, {181, 0}};
    ZelComplex16s found[5];
    zelVecSqrt_16sc(integers, found, 5);
    for (int i = 0; i < 5; ++i) {
        EXPECT_EQ(found[i].re, expected[i].re) << i;
        EXPECT_EQ(found[i].im, expected[i].im) << i;
    }
    const std::complex<float> numbers[] = {{-4, 0.f}, {-4, -0.f}, {3, 4}, {-3e38f, 0}, {-1e-40f, 0}};
    std::complex<float> roots[5];
    zelVecSqrt_32fc(numbers, roots, 5);
    EXPECT_EQ(roots[0], (std::complex<float>{0, 2}));
    EXPECT_EQ(roots[1], (std::complex<float>{0, -2}));
    EXPECT_EQ(roots[2], (std::complex<float>{2, 1}));
    EXPECT_FLOAT_EQ(roots[3].imag(), std::sqrt(3e38f));
    EXPECT_FLOAT_EQ(roots[4].imag(), std::sqrt(1e-40f));
}
}
