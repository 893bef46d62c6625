#include "tests/support/every_level.h"
#include "tests/zel/vector/arithmetic_cases.h"
#include "zel/core/mxcsr.h"

TEST_P(EveryLevel, VectorArithmeticFollowsTheFormula) {
    for (const auto& c : vector_constants) expect_formula(c);
    for (const auto& c : vector_constants_32s) expect_formula(c);
    for (const auto& c : vector_pairs) expect_formula(c);
}

static std::vector<float> results(const std::vector<float>& src, const auto& operation, ZelStatus expected) {
    std::vector<float> dst(src.size(), 77);
    EXPECT_EQ(operation(src.data(), dst.data(), int(src.size())), expected);
    return dst;
}

TEST_P(EveryLevel, ConstantsThatChangeNothingCopyAndZeroClears) {
    const std::vector<float> src{-0.f, -1, INFINITY, NAN};
    const auto with = [](const auto& operation, float value) {
        return [&operation, value](const float* s, float* d, int len) { return operation(s, value, d, len); };
    };
    EXPECT_TRUE(std::signbit(results(src, with(zelVecAddC_32f, 0.f), zelStsNoErr)[0]));
    EXPECT_TRUE(std::signbit(results(src, with(zelVecSubC_32f, -0.f), zelStsNoErr)[0]));
    for (const auto& cleared : {results(src, with(zelVecMulC_32f, -0.f), zelStsNoErr),
                                results(src, with(zelVecDivC_32f, INFINITY), zelStsNoErr)})
        for (float x : cleared) EXPECT_TRUE(x == 0 && !std::signbit(x));
    EXPECT_EQ(results({5}, with(zelVecDivC_32f, 3), zelStsNoErr)[0], 1.66666675f);
    EXPECT_EQ(results({5}, with(zelVecDivC_32f, -0.f), zelStsDivByZeroErr)[0], 77);
}

TEST_P(EveryLevel, DivisionsRootsAndLogarithmsWarnAfterAllIsWritten) {
    const bool portable = GetParam() == zelCpuLevelPortable;
    const uint32_t before = zelGetMxcsr();
    zelSetMxcsr(zelMxcsrTowardZero);   // with exceptions that would stop the process
    const float divisors[] = {0, -0.f, 0, 0, NAN, INFINITY, 3}, dividends[] = {1, 1, -2, 0, 1, 1, 6};
    float quotients[7];
    const ZelStatus divided = zelVecDiv_32f(divisors, dividends, quotients, 7);
    const ZelStatus by_nan = zelVecDiv_32f(divisors + 4, dividends + 4, quotients + 4, 3);
    const float radicands[] = {4, -1, -0.f, INFINITY, NAN};
    float roots[5];
    const ZelStatus rooted = zelVecSqrt_32f(radicands, roots, 5);
    const ZelStatus root_of_nan = zelVecSqrt_32f(radicands + 4, roots + 4, 1);
    const float arguments[] = {0, -1, 1, INFINITY, 2, 3.40282347e38f, 1.40129846e-45f, -0.f, -NAN};
    float logarithms[9];
    const ZelStatus zero_first = zelVecLn_32f(arguments, logarithms, 2);
    const ZelStatus minus_zero = zelVecLn_32f(arguments + 7, logarithms + 7, 1);
    const ZelStatus minus_nan = zelVecLn_32f(arguments + 8, logarithms + 8, 1);
    const ZelStatus positive = zelVecLn_32f(arguments + 2, logarithms + 2, 5);
    const uint32_t after = zelGetMxcsr();
    zelSetMxcsr(before);

    EXPECT_EQ(after, zelMxcsrTowardZero);
    EXPECT_EQ(divided, zelStsDivByZero);
    EXPECT_EQ(by_nan, zelStsNoErr);
    EXPECT_EQ(quotients[0], INFINITY);
    EXPECT_EQ(quotients[1], INFINITY);
    EXPECT_EQ(quotients[2], -INFINITY);
    EXPECT_TRUE(std::isnan(quotients[3]) && std::isnan(quotients[4]));
    EXPECT_EQ(quotients[5], 0);
    EXPECT_EQ(quotients[6], 2);

    EXPECT_EQ(rooted, zelStsSqrtNegArg);
    EXPECT_EQ(root_of_nan, portable ? zelStsSqrtNegArg : zelStsNoErr);
    EXPECT_EQ(roots[0], 2);
    EXPECT_TRUE(std::isnan(roots[1]) && std::isnan(roots[4]));
    EXPECT_TRUE(roots[2] == 0 && std::signbit(roots[2]));
    EXPECT_EQ(roots[3], INFINITY);

    EXPECT_EQ(zero_first, portable ? zelStsLnZeroArg : zelStsLnNegArg);
    EXPECT_EQ(minus_zero, portable ? zelStsLnNegArg : zelStsLnZeroArg);
    EXPECT_EQ(minus_nan, portable ? zelStsLnNegArg : zelStsNoErr);
    EXPECT_EQ(positive, zelStsNoErr);
    EXPECT_EQ(logarithms[0], -INFINITY);
    EXPECT_TRUE(std::isnan(logarithms[1]) && std::isnan(logarithms[8]));
    EXPECT_TRUE(std::signbit(logarithms[1]));   // Conversions to integers go by it.
    EXPECT_EQ(std::isnan(logarithms[7]), portable);
    const float expected[] = {0, INFINITY, 0.6931472f, 88.72284f, -103.27893f};
    for (int i = 0; i < 5; ++i) EXPECT_EQ(logarithms[2 + i], expected[i]) << arguments[2 + i];
}

TEST_P(EveryLevel, LogarithmsAreAccurate) {
    const double allowed = GetParam() <= zelCpuLevelSse2 ? 1.3 : 4;   // in units of the last place
    const bool alike = GetParam() >= zelCpuLevelSsse3 && GetParam() <= zelCpuLevelAvx;
    std::vector<float> src, dst, at_ssse3;
    for (uint32_t bits = 0x00800000; bits < 0x7F800000; bits += 997)
        src.push_back(std::bit_cast<float>(bits));
    dst.resize(src.size());
    at_ssse3.resize(src.size());
    ASSERT_EQ(zelVecLn_32f(src.data(), dst.data(), int(src.size())), zelStsNoErr);
    for (size_t i = 0; i < src.size(); i += 1009) {   // wherever it stands in a vector
        float alone;
        zelVecLn_32f(&src[i], &alone, 1);
        ASSERT_EQ(alone, dst[i]) << src[i];
    }
    zelDispatchLevel = zelCpuLevelSsse3;
    if (alike) zelVecLn_32f(src.data(), at_ssse3.data(), int(src.size()));
    for (size_t i = 0; i < src.size(); ++i) {
        const double exact = std::log(double{src[i]});
        const double unit = std::ldexp(1, std::max(std::ilogb(exact), -126) - 23);
        ASSERT_LE(std::fabs(dst[i] - exact), allowed * unit) << src[i];
        if (alike) ASSERT_EQ(dst[i], at_ssse3[i]) << src[i];
    }
}

TEST_P(EveryLevel, ScaledProductsAreExact) {
    const int edges[] = {INT32_MIN, -1001, -7, -3, -2, -1, 0, 1, 2, 3, 5, 1000, 1 << 30, INT32_MAX};
    for (int scale : {INT32_MIN, -40, -32, -31, -1, 0, 1, 2, 3, 31, 32, 61, 62, 63, 64, INT32_MAX})
        for (int value : edges) {
            int found[std::size(edges)];
            ASSERT_EQ(zelVecMulC_32s_sfs(edges, value, found, std::size(edges), scale), zelStsNoErr);
            for (size_t i = 0; i < std::size(edges); ++i) {
                const long double exact = std::ldexp(static_cast<long double>(int64_t{value} * edges[i]),
                                                     -std::clamp(scale, -99, 99));
                const long double rounded = std::nearbyint(exact);
                EXPECT_EQ(found[i], std::clamp<long double>(rounded, INT32_MIN, INT32_MAX))
                    << value << " * " << edges[i] << ", scale " << scale;
            }
        }
}

TEST_P(EveryLevel, SumsAndNormsAddInTheOrderOfTheirLevel) {
    const int level = GetParam();
    const auto sum = [](const std::vector<float>& x, ZelHint hint) {
        float found;
        EXPECT_EQ(zelVecSum_32f(x.data(), int(x.size()), &found, hint), zelStsNoErr);
        return found;
    };
    std::vector<float> x(40);
    x[0] = 0x1p60f, x[18] = -0x1p60f;   // what is added to a huge number is lost
    x[1] = x[9] = 1;
    const float accurate[] = {0, 1, 1, 1, 1, 2, 2};
    EXPECT_EQ(sum(x, zelHintAccurate), accurate[level]);
    x.assign(64, 0);
    x[0] = 0x1p40f, x[16] = 1, x[32] = -0x1p40f;
    const float fast[] = {1, 0, 0, 0, 0, 1, 1};
    EXPECT_EQ(sum(x, zelHintFast), fast[level]);
    x.assign(64, 0);
    x[0] = 0x1p40f, x[1] = -0x1p40f, x[4] = 1;
    EXPECT_EQ(sum(x, zelHintFast), fast[level]);

    Noise random;
    std::vector<float> numbers, others;
    for (int len = 1; len < 70000; len += len < 80 ? 1 : 4999) {
        while (int(numbers.size()) < len)
            numbers.push_back(random.sample<float>()), others.push_back(random.sample<float>());
        double exact = 0, size = 0, squares = 0, distances = 0;
        for (int i = 0; i < len; ++i) {
            const double d = double{numbers[i]} - others[i];
            exact += numbers[i];
            size += std::fabs(numbers[i]);
            squares += double{numbers[i]} * numbers[i];
            distances += d * d;
        }
        EXPECT_NEAR(sum(numbers, zelHintNone), exact, size * 1e-7) << len;
        EXPECT_NEAR(sum(numbers, zelHintFast), exact, size * 1e-6) << len;
        float norm, distance;
        ASSERT_EQ(zelVecNormL2_32f(numbers.data(), len, &norm), zelStsNoErr);
        ASSERT_EQ(zelVecNormDiffL2_32f(numbers.data(), others.data(), len, &distance), zelStsNoErr);
        EXPECT_NEAR(norm, std::sqrt(squares), norm * 1e-5) << len;
        EXPECT_NEAR(distance, std::sqrt(distances), distance * 1e-5) << len;
    }
    for (const float one : {1e20f, 1e-30f, 0.f, INFINITY}) {
        float norm;
        zelVecNormL2_32f(&one, 1, &norm);
        EXPECT_EQ(norm, one);
    }
}

TEST_P(EveryLevel, RampsRoundAsTheirLevelDoes) {
    const bool portable = GetParam() == zelCpuLevelPortable;
    const auto ramp = [](int len, double offset, double slope) {
        std::vector<int> found(len);
        EXPECT_EQ(zelVecRamp_32s(found.data(), len, offset, slope), zelStsNoErr);
        return found;
    };
    using Numbers = std::vector<int>;
    constexpr int H = INT32_MAX, L = INT32_MIN;
    EXPECT_EQ(ramp(4, 0.5, 1), portable ? Numbers({1, 2, 3, 4}) : Numbers({0, 2, 2, 4}));
    EXPECT_EQ(ramp(2, -2.5, 0), Numbers({-3, -3}));
    EXPECT_EQ(ramp(5, 10, -3), Numbers({10, 7, 4, 1, -2}));
    EXPECT_EQ(ramp(7, 2147483600, 10), Numbers({H - 47, H - 37, H - 27, H - 17, H - 7, H, H}));
    EXPECT_EQ(ramp(2, -3e9, 1), Numbers({L, L}));
    EXPECT_EQ(ramp(2, NAN, 1), Numbers({L, L}));
    EXPECT_EQ(ramp(10, 3, INFINITY), Numbers({L, H, H, H, H, H, H, H, H, H}));
    for (int len = 1; len < 300; ++len) {
        std::vector<float> floats(len + 1, -7);
        ASSERT_EQ(zelVecRamp_32f(floats.data(), len, 3, 0.25f), zelStsNoErr);
        const Numbers whole = ramp(len, 3, 2);
        for (int i = 0; i < len; ++i) {
            ASSERT_EQ(floats[i], 3 + 0.25f * i);
            ASSERT_EQ(whole[i], 3 + 2 * i);
        }
        ASSERT_EQ(floats[len], -7);
    }
}

TEST_P(EveryLevel, VectorOperationsRefuseInOrder) {
    float x[1] = {7}, sum = 7;
    EXPECT_EQ(zelVecAddC_32f(nullptr, 0, x, 0), zelStsNullPtrErr);
    EXPECT_EQ(zelVecDivC_32f(x, 0, x, 0), zelStsSizeErr);
    EXPECT_EQ(zelVecDiv_32f(nullptr, x, x, 0), zelStsNullPtrErr);
    EXPECT_EQ(zelVecSqrt_32f(x, x, -1), zelStsSizeErr);
    EXPECT_EQ(zelVecLn_32f(x, nullptr, 0), zelStsNullPtrErr);
    EXPECT_EQ(zelVecSum_32f(x, 0, &sum, zelHintFast), zelStsSizeErr);
    EXPECT_EQ(zelVecNormDiffL2_32f(x, nullptr, 0, &sum), zelStsNullPtrErr);
    EXPECT_EQ(zelVecRamp_32f(nullptr, 0, 0, 0), zelStsNullPtrErr);
    EXPECT_EQ(zelVecRamp_32f(x, 0, 0, 0), zelStsSizeErr);
    EXPECT_EQ(zelVecRamp_32s(nullptr, 0, 0, 0), zelStsNullPtrErr);
    EXPECT_EQ(zelVecSortAscend_32f_i(nullptr, 0), zelStsNullPtrErr);
    EXPECT_EQ(zelVecSortAscend_32f_i(x, 0), zelStsSizeErr);
    EXPECT_EQ(x[0], 7);
    EXPECT_EQ(sum, 7);
}

TEST(Sort, OrdersAllButNans) {
    Noise random;
    for (int len : {1, 2, 9, 10, 11, 100, 100000}) {
        std::vector<float> x(len);
        for (float& value : x) value = std::round(random.sample<float>() / 50);
        if (len > 9) x[3] = x[7] = NAN, x[5] = -INFINITY;
        std::vector<float> expected(x);
        std::stable_sort(expected.begin(), expected.end(),
                         [](float a, float b) { return std::isnan(b) ? !std::isnan(a) : a < b; });
        ASSERT_EQ(zelVecSortAscend_32f_i(x.data(), len), zelStsNoErr);
        for (int i = 0; i < len; ++i) ASSERT_TRUE(x[i] == expected[i] || std::isnan(expected[i])) << i;
    }
    std::vector<float> falling(100000);
    for (int i = 0; i < 100000; ++i) falling[i] = -i;
    zelVecSortAscend_32f_i(falling.data(), 100000);
    EXPECT_TRUE(std::is_sorted(falling.begin(), falling.end()));
    float zeros[] = {-0.f, 0.f};
    zelVecSortAscend_32f_i(zeros, 2);
    EXPECT_TRUE(!std::signbit(zeros[0]) && std::signbit(zeros[1]));
}
