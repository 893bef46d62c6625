#include "zel/vector/any_number.h"

#include <gtest/gtest.h>

#include <vector>

using namespace zel;

template <class D, class S> D converted(S x, ZelRoundMode mode = zelRoundNearestEven, int scale = 0) {
    D result;
    convert(&x, &result, 1, mode, scale);
    return result;
}

TEST(AnyNumber, Converts) {
    EXPECT_EQ(converted<uint8_t>(-3.f), 0);
    EXPECT_EQ(converted<int8_t>(1e9f), 127);
    EXPECT_EQ(converted<uint16_t>(NAN), 0);
    EXPECT_EQ(converted<int8_t>(2.5f), 2);
    EXPECT_EQ(converted<int8_t>(-2.5f, zelRoundHalfAway), -3);
    EXPECT_EQ(converted<int16_t>(-2.9f, zelRoundZero), -2);
    EXPECT_EQ(converted<uint16_t>(INFINITY, zelRoundZero, 40), 65535);
    EXPECT_EQ(converted<int32_t>(int64_t{4294967295}, zelRoundHalfAway, 1), INT32_MAX);
    EXPECT_EQ(converted<int32_t>(int64_t{-4294967297}, zelRoundHalfAway, 1), INT32_MIN);
    EXPECT_EQ(converted<int32_t>(int64_t{-6}, zelRoundHalfAway, 2), -2);
}

TEST(AnyNumber, KnowsHalfPrecision) {
    for (int bits = 0; bits < 1 << 16; ++bits) {
        const ZelHalf half{uint16_t(bits)};
        const float value = converted<float>(half);
        const bool is_nan = (bits & 0x7FFF) > 0x7C00;
        ASSERT_EQ(std::isnan(value), is_nan);
        if (!is_nan) ASSERT_EQ(converted<ZelHalf>(value).bits, bits);
    }
    EXPECT_EQ(converted<float>(ZelHalf{0x0001}), 0x1p-24f);
    EXPECT_EQ(converted<float>(ZelHalf{0xFBFF}), -65504);
    const struct {
        float value;
        uint16_t nearest, truncated;
    } cases[] = {{65519, 0x7BFF, 0x7BFF},    {65520, 0x7C00, 0x7BFF},      {1e10, 0x7C00, 0x7BFF},
                 {0x1p-25f, 0x0000, 0x0000}, {0x1.8p-25f, 0x0001, 0x0000}, {-0.f, 0x8000, 0x8000},
                 {INFINITY, 0x7C00, 0x7C00}, {2051, 0x6802, 0x6801},       {-32768, 0xF800, 0xF800}};
    for (const auto& c : cases) {
        EXPECT_EQ(converted<ZelHalf>(c.value).bits, c.nearest) << c.value;
        EXPECT_EQ(converted<ZelHalf>(c.value, zelRoundZero).bits, c.truncated) << c.value;
    }
    EXPECT_EQ(converted<int16_t>(ZelHalf{0x7BFF}, zelRoundNearestEven, 2), 16376);
}

template <class T> bool operator==(ZelComplex<T> a, ZelComplex<T> b) { return a.re == b.re && a.im == b.im; }
template <class T> void PrintTo(ZelComplex<T> z, std::ostream* out) { *out << z.re << " + " << z.im << "i"; }
using Complex16 = ZelComplex<int16_t>;

template <class D, class S> D squared(S x, int scale = 0) {
    D result;
    square(&x, &result, 1, scale);
    return result;
}
template <class D, class S> D root(S x, int scale = 0, bool negative = false) {
    D result;
    EXPECT_EQ(square_root(&x, &result, 1, scale), negative);
    return result;
}
template <class D, class A, class B> D quotient_of(A x, B divisor, int scale = 0, bool zero = false) {
    D result;
    EXPECT_EQ(divide(&divisor, &x, &result, 1, scale), zero);
    return result;
}

template <class D, class S> D logarithm_of(S x) {
    D result;
    logarithm(&x, &result, 1);
    return result;
}

TEST(AnyNumber, HasSquaresRootsAndQuotients) {
    EXPECT_EQ(squared<double>(1.5), 2.25);
    EXPECT_EQ(squared<uint8_t>(uint8_t{255}, 10), 64);
    EXPECT_EQ(squared<uint8_t>(uint8_t{12}, 5), 4);
    EXPECT_EQ(squared<uint8_t>(uint8_t{1}, INT32_MIN), 255);
    EXPECT_EQ(squared<ZelComplex<float>>(ZelComplex<float>{3, 4}), (ZelComplex<float>{-7, 24}));
    EXPECT_EQ(squared<Complex16>(Complex16{-32768, -32768}, 16), (Complex16{0, 32767}));

    EXPECT_EQ(root<double>(0.25), 0.5);
    EXPECT_TRUE(std::isnan(root<double>(-1., 0, true)));
    EXPECT_EQ(root<int16_t>(int16_t{-5}, 0, true), 0);
    EXPECT_EQ(root<int16_t>(int16_t{9}, 1), 2);
    EXPECT_EQ(root<int16_t>(int16_t{1}, -16), 32767);
    EXPECT_EQ(root<int16_t>((int64_t{1} << 62) + 1, 32), 1);
    EXPECT_EQ(root<int16_t>(int64_t{1} << 62, 32), 0);
    EXPECT_EQ(root<int16_t>(INT32_MAX), 32767);
    EXPECT_EQ(root<ZelComplex<double>>(ZelComplex<double>{3, -4}), (ZelComplex<double>{2, -1}));
    EXPECT_EQ(root<Complex16>(Complex16{-4, 0}), (Complex16{0, 2}));

    EXPECT_EQ(quotient_of<double>(-1., -0., 0, true), -INFINITY);
    EXPECT_EQ(quotient_of<int32_t>(7, 2), 4);
    EXPECT_EQ(quotient_of<int32_t>(INT32_MIN, -1), INT32_MAX);
    EXPECT_EQ(quotient_of<int16_t>(5, int16_t{0}, 3, true), 32767);
    EXPECT_EQ(quotient_of<int16_t>(0, int16_t{0}, 0, true), 0);
    const int16_t dividend = 6, divisors[] = {2, 4, -6};
    int16_t quotients[3];
    EXPECT_FALSE(divide(divisors, &dividend, quotients, 3, 0, 0));   // one for all
    EXPECT_EQ(std::vector(quotients, quotients + 3), std::vector<int16_t>({3, 2, -1}));
    EXPECT_NEAR(logarithm_of<float>(ZelHalf{0x3800}), -0.693147f, 1e-6f);   // of a half
    EXPECT_EQ(quotient_of<ZelComplex<float>>(ZelComplex<float>{1, 2}, ZelComplex<float>{3, 4}),
              (ZelComplex<float>{0.44f, 0.08f}));
    EXPECT_TRUE(
        std::isnan(quotient_of<ZelComplex<float>>(ZelComplex<float>{1, 2}, ZelComplex<float>{}, 0, true).im));
}

// Beside the square of a half, 1 decides: 64-bit numbers need all of their bits for it.
TEST(AnyNumber, HasExactRootsOfIntegers) {
    for (int64_t whole : {0, 1, 2, 1000, 32765, 32766})
        for (int scale : {1, 2, 10, 15, 16}) {
            const int64_t half = (2 * whole + 1) << (scale - 1);
            EXPECT_EQ(root<int16_t>(half * half - 1, scale), whole) << half << ", scale " << scale;
            EXPECT_EQ(root<int16_t>(half * half, scale), whole + whole % 2) << half << ", scale " << scale;
            EXPECT_EQ(root<int16_t>(half * half + 1, scale), whole + 1) << half << ", scale " << scale;
        }
    EXPECT_EQ(root<ZelComplex<float>>(ZelComplex<float>{-4, -0.f}), (ZelComplex<float>{0, -2}));
}

TEST(AnyNumber, HasSumsNormsAndRamps) {
    const int16_t a[] = {-32768, 3, 1}, b[] = {32767, 1, 1};
    EXPECT_EQ(sum(a, 3), -32764);
    EXPECT_EQ(mean(b, 2), 16384);
    EXPECT_EQ(dot_product(a, b, 3), -32768. * 32767 + 4);
    const Norms own = norms(a, 3), difference = norms(a, 3, b);
    EXPECT_EQ(own.largest, 32768);
    EXPECT_EQ(own.sum, 32772);
    EXPECT_EQ(own.squares, 1073741834);
    EXPECT_EQ(difference.largest, 65535);
    EXPECT_EQ(difference.sum, 65537);
    EXPECT_EQ(difference.squares, 4294836229);
    const ZelComplex<float> x{1, 2}, y{3, 4};
    EXPECT_EQ(dot_product(&x, &y, 1), (WidestComplex{-5, 10}));

    uint8_t bytes[4];
    ramp(bytes, 4, 253.6, 1);
    EXPECT_EQ(std::vector(bytes, bytes + 4), std::vector<uint8_t>({254, 255, 255, 255}));
    uint32_t words[2];
    ramp(words, 2, 3e9, 1);
    EXPECT_EQ(words[1], 3000000001);
}
