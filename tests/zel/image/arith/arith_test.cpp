#include "tests/zel/image/arith/arith_cases.h"

#include "tests/support/every_level.h"
#include "zel/core/mxcsr.h"

namespace {
template <class... Tables> void expect_formulas(const Tables&... tables) {
    const auto expect_table = [](const auto& cases) {
        for (const auto& c : cases) expect_formula(c);
    };
    (expect_table(tables), ...);
}

TEST_P(EveryLevel, ImageArithmeticFollowsTheFormula) {
    expect_formulas(cases_16s, cases_16u, cases_8u, cases_32f, one_source_16s, one_source_16u, one_source_8u,
                    one_source_32s, one_source_32f, one_source_64f);
}

TEST_P(EveryLevel, ImageArithmeticHoldsForEverySample) {
    for (const auto& c : one_source_16s) expect_formula_for_every_value(c);
    for (const auto& c : one_source_16u) expect_formula_for_every_value(c);
    for (const auto& c : one_source_8u) expect_formula_for_every_value(c);
}

// Every value with every other, as two images: `rows` has the same value all along a row.
template <class Sample> struct Pairs {
    explicit Pairs(const std::vector<Sample>& values) : count(static_cast<int>(values.size())) {
        for (Sample row : values)
            for (Sample column : values) rows.push_back(row), columns.push_back(column);
    }
    int count;
    std::vector<Sample> rows, columns;
};
Pairs<uint8_t> all_8_bit_pairs() {
    std::vector<uint8_t> values(256);
    for (int i = 0; i < 256; ++i) values[i] = static_cast<uint8_t>(i);
    return Pairs(values);
}
template <class Sample> Pairs<Sample> many_16_bit_pairs() {
    std::vector<Sample> values;
    for (int edge : {0,     1,     2,     3,     5,     7,     181,   182,   255,   256,   16383, 16384,
                     32766, 32767, 32768, 32769, 46340, 46341, 49152, 65280, 65533, 65534, 65535})
        values.push_back(static_cast<Sample>(edge));
    Noise random;
    while (values.size() < 100) values.push_back(random.sample<Sample>());
    return Pairs(values);
}

template <class Sample> struct ScaledCase {
    const char* name;
    std::function<TwoSourcesScaled<Sample>> operation;
    double (*exact)(double, double);
};
double sum(double a, double b) { return a + b; }
double difference(double a, double b) { return b - a; }
double product(double a, double b) { return a * b; }
double square(double, double b) { return b * b; }

// Of two images, the first gives the constant of each row, or nothing.
template <class Operation> auto by_row(const Operation& operation) {
    return
        [&operation](auto a, int a_step, auto b, int b_step, auto dst, int dst_step, ZelSize roi, int scale) {
            for (int64_t y = 0; y < roi.height; ++y)
                operation(zel::byte_offset(b, y * b_step), 0, *zel::byte_offset(a, y * a_step),
                          zel::byte_offset(dst, y * dst_step), 0, {roi.width, 1}, scale);
            return zelStsNoErr;
        };
}
template <class Operation> auto of_second(const Operation& operation) {
    return [&operation](auto, int, auto b, int b_step, auto dst, int dst_step, ZelSize roi, int scale) {
        return operation(b, b_step, dst, dst_step, roi, scale);
    };
}

template <class Sample, size_t cases>
void expect_exact(const Pairs<Sample>& pairs, const ScaledCase<Sample> (&table)[cases]) {
    std::vector<int> scales{INT32_MIN, INT32_MAX};
    for (int scale = -40; scale <= 40; ++scale) scales.push_back(scale);
    const int step = pairs.count * int{sizeof(Sample)};
    std::vector<Sample> found(pairs.rows.size());
    for (const auto& c : table)
        for (int scale : scales) {
            ASSERT_EQ(c.operation(pairs.rows.data(), step, pairs.columns.data(), step, found.data(), step,
                                  {pairs.count, pairs.count}, scale),
                      zelStsNoErr);
            for (size_t i = 0; i < found.size(); ++i)
                ASSERT_EQ(found[i], scaled<Sample>(c.exact(pairs.rows[i], pairs.columns[i]), scale))
                    << c.name << " of " << +pairs.rows[i] << " and " << +pairs.columns[i] << ", scale "
                    << scale;
        }
}

TEST_P(EveryLevel, EveryScaleFactorIsExact) {
    expect_exact(all_8_bit_pairs(), {
                                        {"Sub_8u", zelImgSub_8u_c1_sfs, difference},
                                        {"Mul_8u", zelImgMul_8u_c1_sfs, product},
                                        {"MulC_8u", by_row(zelImgMulC_8u_c1_sfs), product},
                                    });
    expect_exact(many_16_bit_pairs<int16_t>(), {
                                                   {"Add_16s", zelImgAdd_16s_c1_sfs, sum},
                                                   {"Sub_16s", zelImgSub_16s_c1_sfs, difference},
                                                   {"Mul_16s", zelImgMul_16s_c1_sfs, product},
                                                   {"AddC_16s", by_row(zelImgAddC_16s_c1_sfs), sum},
                                                   {"SubC_16s", by_row(zelImgSubC_16s_c1_sfs), difference},
                                                   {"MulC_16s", by_row(zelImgMulC_16s_c1_sfs), product},
                                                   {"Sqr_16s", of_second(zelImgSqr_16s_c1_sfs), square},
                                               });
    expect_exact(many_16_bit_pairs<uint16_t>(), {
                                                    {"Add_16u", zelImgAdd_16u_c1_sfs, sum},
                                                    {"Sub_16u", zelImgSub_16u_c1_sfs, difference},
                                                    {"Mul_16u", zelImgMul_16u_c1_sfs, product},
                                                    {"AddC_16u", by_row(zelImgAddC_16u_c1_sfs), sum},
                                                    {"MulC_16u", by_row(zelImgMulC_16u_c1_sfs), product},
                                                    {"Sqr_16u", of_second(zelImgSqr_16u_c1_sfs), square},
                                                });
}

TEST_P(EveryLevel, ChannelsHaveConstantsOfTheirOwn) {
    const uint16_t constants[3] = {0, 5, 40000};
    for (int width = 1; width < 40; ++width)
        for (int scale : {-16, 0, 1, 18}) {
            std::vector<uint16_t> src(6 * width), found(6 * width), expected(6 * width);
            Noise random(width);
            for (int i = 0; i < 6 * width; ++i) {
                src[i] = random.sample<uint16_t>() % 4 ? random.sample<uint16_t>() : 0;
                expected[i] = scaled<uint16_t>(src[i] + constants[i % 3], scale);
            }
            ASSERT_EQ(zelImgAddC_16u_c3_sfs(src.data(), 6 * width, constants, found.data(), 6 * width,
                                            {width, 2}, scale),
                      zelStsNoErr);
            ASSERT_EQ(found, expected) << "width " << width << ", scale " << scale;
        }
}

// Callers may round as they like.
struct RoundingTowardZero {
    ~RoundingTowardZero() { zelSetMxcsr(before); }
    const uint32_t before = zelSetMxcsrRounding(zelMxcsrTowardZero);
};

TEST_P(EveryLevel, RootsAreExact) {
    const RoundingTowardZero callers;
    std::vector<uint16_t> values(65536), found(65536);
    for (int i = 0; i < 65536; ++i) values[i] = static_cast<uint16_t>(i);
    for (int scale = -17; scale <= 10; ++scale) {
        ASSERT_EQ(zelImgSqrt_16u_c1_sfs(values.data(), 2, found.data(), 2, {65536, 1}, scale), zelStsNoErr);
        for (int64_t i = 0; i < 65536; ++i) {
            // root = sqrt(i) / 2^scale lies within half a unit of the result r: (2r - 1)^2 <= 4 root^2 <= (2r
            // + 1)^2
            const int64_t r = found[i], up = std::max(-scale, 0), down = std::max(scale, 0);
            const int64_t four_squares = 4 * i << 2 * up, unit = int64_t{1} << 2 * down;
            const int64_t below = r ? (2 * r - 1) * (2 * r - 1) * unit : -1;
            const int64_t above = (2 * r + 1) * (2 * r + 1) * unit;
            const bool even = r % 2 == 0;
            ASSERT_TRUE((even ? below <= four_squares : below < four_squares) &&
                        (r == 65535 || (even ? four_squares <= above : four_squares < above)))
                << "root of " << i << ", scale " << scale << " gives " << r;
        }
    }
}

TEST_P(EveryLevel, QuotientsAreExact) {
    const RoundingTowardZero callers;
    std::vector<uint16_t> dividends(65536), divisors(65536), found(65536);
    for (int i = 0; i < 65536; ++i) dividends[i] = static_cast<uint16_t>(i);
    for (int64_t divisor : {0,     1,     2,     3,     4,     5,     6,     7,     10,    11,   49,
                            100,   127,   128,   255,   256,   257,   641,   1000,  4095,  9999, 16384,
                            21845, 32767, 32768, 32769, 40001, 43690, 59999, 65521, 65534, 65535})
        for (int scale : {INT32_MIN, -33, -32, -31, -17, -16, -15, -13, -1, 0, 1, 5, 16, 17, 18, INT32_MAX}) {
            std::fill(divisors.begin(), divisors.end(), static_cast<uint16_t>(divisor));
            ASSERT_EQ(zelImgDiv_16u_c1_sfs(divisors.data(), 0, dividends.data(), 0, found.data(), 0,
                                           {65536, 1}, scale),
                      divisor ? zelStsNoErr : zelStsDivByZero);
            for (int64_t i = 0; i < 65536; ++i) {
                int64_t expected = i ? 65535 : 0;
                if (divisor) {
                    const int64_t n = i << -std::clamp(scale, -33, 0),
                                  d = divisor << std::clamp(scale, 0, 33);
                    const int64_t twice = 2 * (n % d), whole = n / d;
                    expected = std::min<int64_t>(whole + (twice > d || (twice == d && whole % 2)), 65535);
                }
                ASSERT_EQ(found[i], expected) << i << " / " << divisor << ", scale " << scale;
            }
        }
}

TEST(ImageArithmetic, ExponentialsHaveTheirTable) {
    const struct {
        int scale, first;
        std::vector<int16_t> results;   // after zeros, before 32767
    } rows[] = {
        {0, 0, {1, 3, 7, 20, 55, 148, 403, 1097, 2981, 8103, 22026}},
        {1, 0, {1, 1, 4, 10, 27, 74, 202, 548, 1490, 4052, 11013, 29937}},
        {16, 11, {1, 2, 7, 18, 50, 136, 369, 1002, 2723, 7403, 20124}},
        {-1, -1, {1, 2, 5, 15, 40, 109, 297, 807, 2193, 5962, 16206}},
        {-16, -11, {1, 3, 8, 22, 60, 162, 442, 1200, 3263, 8869, 24109}},
        {-17, -12, {1, 2, 6, 16, 44, 120, 325, 883, 2401, 6526, 17739}},
        {1024, 710, {1, 3, 9, 25, 68, 184, 501, 1363, 3704, 10070, 27372}},
        {2000, 1386, {1, 2, 6, 15, 41, 111, 301, 817, 2221, 6037, 16410}},
        {INT32_MAX, 32768, {}},
        {INT32_MIN, -32768, {}},
    };
    std::vector<int16_t> values(65536), found(65536);
    for (int i = 0; i < 65536; ++i) values[i] = static_cast<int16_t>(i - 32768);
    for (const auto& row : rows) {
        ASSERT_EQ(zelImgExp_16s_c1_sfs(values.data(), 1, found.data(), 1, {65536, 1}, row.scale),
                  zelStsNoErr);
        for (int x = -32768; x < 32768; ++x) {
            const int i = x - row.first, count = static_cast<int>(row.results.size());
            ASSERT_EQ(found[x + 32768], i < 0       ? 0
                                        : i < count ? row.results[i]
                                                    : 32767)
                << "e^" << x << ", scale " << row.scale;
        }
    }
}

TEST_P(EveryLevel, SumsOfProductsKeepTheRoundingOfTheirLevel) {
    const int level = GetParam() == zelCpuLevelPortable ? 0 : GetParam() == zelCpuLevelAvx2 ? 2 : 1;
    const struct {
        float a, b, c, expected[3];
    } cases[] = {
        {1 + 0x1p-23f, 1 - 0x1p-23f, -1, {-0x1p-46f, 0, -0x1p-46f}},
        {411849, 20857 * 0x1p-57f, 1, {1, 1, 1 + 0x1p-23f}},
        {0x1p64f, 0x1p64f, -0x1p126f, {0x1.8p127f, INFINITY, 0x1.8p127f}},
    };
    for (const auto& c : cases)
        for (int width = 1; width < 40; ++width) {
            const std::vector<float> a(2 * width, c.a), b(2 * width, c.b);
            std::vector<float> sums(2 * width, c.c);
            const int step = 4 * width;
            ASSERT_EQ(
                zelImgAddProduct_32f_c1_i(a.data(), step, b.data(), step, sums.data(), step, {width, 2}), 0);
            ASSERT_EQ(sums, std::vector<float>(2 * width, c.expected[level])) << c.a << " * " << c.b;
        }
}

TEST_P(EveryLevel, FloatsAreDividedByZeroWithAWarning) {
    const float divisors[] = {0, -0.f, -0.f, 0, 2, NAN}, dividends[] = {1, 1, -1, 0, 3, 1};
    const float expected[] = {INFINITY, INFINITY, -INFINITY, NAN, 1.5f, NAN};
    float found[6];
    const uint32_t before = zelGetMxcsr(), rounding_down = 0x2000;
    zelSetMxcsr(rounding_down);   // with exceptions that would stop the process
    const ZelStatus status = zelImgDiv_32f_c1(divisors, 24, dividends, 24, found, 24, {6, 1});
    zelSetMxcsr(before);
    EXPECT_EQ(status, zelStsDivByZero);
    for (int i = 0; i < 6; ++i)
        EXPECT_TRUE(found[i] == expected[i] || (std::isnan(found[i]) && std::isnan(expected[i]))) << i;
    EXPECT_EQ(zelImgDiv_32f_c1(divisors + 4, 4, dividends, 4, found, 4, {2, 1}), zelStsNoErr);
}

TEST_P(EveryLevel, RowsOfOneSourceStartAtEvenBytes) {
    const int16_t src[4] = {-1, -2, -3, -4};
    int16_t found[4] = {};
    ASSERT_EQ(zelImgAbs_16s_c1(src, 5, found, 5, {2, 2}), zelStsNoErr);
    EXPECT_EQ(std::vector<int16_t>(found, found + 4), (std::vector<int16_t>{1, 2, 3, 4}));
    ASSERT_EQ(zelImgSqr_16s_c1_sfs(src, 5, found, 5, {2, 2}, 0), zelStsNoErr);
    EXPECT_EQ(std::vector<int16_t>(found, found + 4), (std::vector<int16_t>{1, 4, 9, 16}));
}

// Two things are wrong at a time: the first that is looked at decides.
TEST_P(EveryLevel, ImageArithmeticRefusesInOrder) {
    alignas(8) uint16_t p[8] = {7};
    uint16_t* const null = nullptr;
    const auto s16 = [](uint16_t* q) { return reinterpret_cast<int16_t*>(q); };
    const auto f32 = [](uint16_t* q) { return reinterpret_cast<float*>(q); };
    const struct {
        const char* what;
        ZelStatus found, expected;
    } cases[] = {
        {"Add, no source", zelImgAdd_16u_c1_sfs(null, 4, p, 4, p, 4, {0, 1}, 20), zelStsNullPtrErr},
        {"Add, no width", zelImgAdd_16u_c1_sfs(p, 0, p, 4, p, 4, {0, 1}, 20), zelStsSizeErr},
        {"MulC, no destination", zelImgMulC_16u_c1_sfs(p, 4, 0, null, 4, {1, 0}, 0), zelStsNullPtrErr},
        {"MulC, no height", zelImgMulC_16u_c1_sfs(p, 0, 0, p, 4, {1, 0}, 0), zelStsSizeErr},
        {"AddC, no constants", zelImgAddC_16u_c3_sfs(p, 6, null, p, 6, {0, 1}, 0), zelStsNullPtrErr},
        {"Sqr, no width", zelImgSqr_16u_c1_sfs(p, 0, p, 4, {0, 1}, 0), zelStsSizeErr},
        {"Sqr, no step", zelImgSqr_16u_c1_sfs(p, 4, p, 0, {1, 1}, 0), zelStsStepErr},
        {"Sqrt, no step", zelImgSqrt_16u_c1_sfs(p, -2, p, 4, {1, 1}, 0), zelStsStepErr},
        {"Exp, no width", zelImgExp_16s_c1_sfs(s16(p), 0, s16(p), 4, {0, 1}, 0), zelStsSizeErr},
        {"Exp, no step", zelImgExp_16s_c1_sfs(s16(p), 0, s16(p), 4, {1, 1}, 0), zelStsStepErr},
        {"Abs, no step", zelImgAbs_16s_c1(s16(p), 4, s16(p), 0, {1, 1}), zelStsStepErr},
        {"Div, no divisor", zelImgDiv_16u_c1_sfs(null, 4, p, 4, p, 4, {0, 1}, 0), zelStsNullPtrErr},
        {"AbsDiff, no source", zelImgAbsDiff_16u_c1(null, 4, p, 4, p, 4, {0, 1}), zelStsNullPtrErr},
        {"AbsDiff, no height", zelImgAbsDiff_16u_c1(p, 1, p, 4, p, 4, {2, 0}), zelStsSizeErr},
        {"AbsDiff, short and odd steps", zelImgAbsDiff_16u_c1(p, 5, p, 4, p, 3, {2, 1}), zelStsStepErr},
        {"AbsDiff, an odd step", zelImgAbsDiff_16u_c1(p, 5, p, 4, p, 4, {2, 1}), zelStsNotEvenStepErr},
        {"AbsDiffC, a short step", zelImgAbsDiffC_16u_c1(p, 5, p, 3, {2, 1}, 0), zelStsStepErr},
        {"AddProduct, a short step", zelImgAddProduct_32f_c1_i(f32(p), 10, f32(p), 4, f32(p), 8, {2, 1}),
         zelStsStepErr},
        {"AddProduct, half a sample", zelImgAddProduct_32f_c1_i(f32(p), 10, f32(p), 8, f32(p), 8, {2, 1}),
         zelStsNotEvenStepErr},
        {"Div_32f, no step", zelImgDiv_32f_c1(f32(p), 0, f32(p), 4, f32(p), 4, {1, 1}), zelStsStepErr},
        {"DivC_32f, no step", zelImgDivC_32f_c1(f32(p), 0, 0, f32(p), 4, {1, 1}), zelStsStepErr},
        {"DivC_32f by 0", zelImgDivC_32f_c1(f32(p), 4, -0.f, f32(p), 4, {1, 1}), zelStsDivByZeroErr},
    };
    for (const auto& c : cases) EXPECT_EQ(c.found, c.expected) << c.what;
    EXPECT_EQ(p[0], 7);
}
}
