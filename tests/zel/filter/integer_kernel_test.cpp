#include <cmath>

#include "tests/support/every_level.h"
#include "tests/zel/filter/surrounded.h"
#include "zel/filter/operations.h"

namespace {
template <class Sample> Sample expected(int64_t sum, int divisor) {
    const bool reciprocal = sizeof(Sample) == 1 && (divisor < 0 || divisor & (divisor - 1));
    const double quotient =
        reciprocal ? float(sum) * (1 / float(divisor)) : static_cast<double>(sum) / divisor;
    return static_cast<Sample>(std::clamp<double>(
        std::nearbyint(quotient), std::numeric_limits<Sample>::min(), std::numeric_limits<Sample>::max()));
}

template <class Sample> struct Shape {
    const char* name;
    ZelSize most;   // of the kernel
    std::function<Filter2D<Sample>> filter;
};
template <class Sample> std::function<Filter2D<Sample>> line(FilterLine<Sample>* filter) {
    return [=](auto src, int src_step, auto dst, int dst_step, ZelSize roi, const int32_t* kernel,
               ZelSize size, ZelPoint anchor, int divisor) {
        return filter(src, src_step, dst, dst_step, roi, kernel, size.width * size.height,
                      anchor.x + anchor.y, divisor);
    };
}

template <class Sample> void expect_plain_rule(const Shape<Sample>& shape) {
    SCOPED_TRACE(shape.name);
    Noise random;
    const int most_taps[] = {1, 6, 300, 9000, 70000, INT32_MAX};
    const int divisors[] = {1, 2, 16, 256, 1 << 20, 1 << 30, 3, 10, 30, 1000003, -1, -2, -7, INT32_MIN};
    for (int round = 0; round < 500; ++round) {
        const ZelSize size{between(1, shape.most.width, random), between(1, shape.most.height, random)},
            roi{between(1, 70, random), between(1, 4, random)};
        const ZelPoint anchor{shape.most.width > 1 ? between(-2, size.width + 1, random) : 0,
                              shape.most.height > 1 ? between(-2, size.height + 1, random) : 0};
        const int most = most_taps[round % std::size(most_taps)],
                  divisor = divisors[round / 2 % std::size(divisors)];
        std::vector<int32_t> kernel(size.width * size.height);
        for (int32_t& tap : kernel) tap = between(0, 3, random) ? between(0, most, random) - most / 3 : 0;

        Surrounded<Sample> src(
            roi, {size.width - 1 - anchor.x, size.height - 1 - anchor.y, anchor.x, anchor.y}, random);
        std::vector<Sample> dst(roi.width * roi.height);
        ASSERT_EQ(shape.filter(src.region(), src.step(), dst.data(), roi.width * int{sizeof(Sample)}, roi,
                               kernel.data(), size, anchor, divisor),
                  zelStsNoErr);
        ASSERT_TRUE(upper_halves_are_clean());
        for (int y = 0; y < roi.height; ++y)
            for (int x = 0; x < roi.width; ++x) {
                int64_t sum = 0;
                for (int i = 0; i < size.height; ++i)
                    for (int j = 0; j < size.width; ++j)
                        sum +=
                            int64_t{kernel[i * size.width + j]} * src.at(x + anchor.x - j, y + anchor.y - i);
                ASSERT_EQ(dst[y * roi.width + x], expected<Sample>(sum, divisor))
                    << "at " << x << ", " << y << " of " << roi.width << " x " << roi.height << ", kernel "
                    << size.width << " x " << size.height << " up to " << most << ", " << sum << " by "
                    << divisor;
            }
    }
}

TEST_P(EveryLevel, IntegerKernelsFollowThePlainRule) {
    expect_plain_rule<uint8_t>({"row", {9, 1}, line(zelImgFilterRow_8u_c1)});
    expect_plain_rule<uint8_t>({"column", {1, 9}, line(zelImgFilterColumn_8u_c1)});
    expect_plain_rule<uint8_t>({"2-D, 8 bits", {9, 9}, zelImgFilter2D_8u_c1});
    expect_plain_rule<int16_t>({"2-D, 16 bits", {9, 9}, zelImgFilter2D_16s_c1});
}

TEST_P(EveryLevel, IntegerKernelsRoundAndSaturate) {
    const struct {
        int sample, tap, divisor, expected;
    } cases[] = {
        {75, 1, 30, 3}, {25, 1, 10, 2}, {6, 1, 4, 2},     {10, 1, 4, 2},   {14, 1, 4, 4},
        {5, 1, -2, 0},  {5, -1, -2, 2}, {255, 2, 1, 255}, {255, -1, 1, 0}, {255, 300 * 32766, 1, 255},
    };
    for (const auto& c : cases) {
        const std::vector<uint8_t> src(40, c.sample);
        std::vector<uint8_t> dst(40);
        ASSERT_EQ(zelImgFilterRow_8u_c1(src.data(), 40, dst.data(), 40, {40, 1}, &c.tap, 1, 0, c.divisor), 0);
        EXPECT_EQ(dst, std::vector<uint8_t>(40, c.expected)) << c.sample << " by " << c.divisor;
    }
}

// Filters two rows of 16-bit noise, and hands each exact sum and the result to `expect`.
template <class Expect> void filter_line(bool row, const std::vector<int32_t>& kernel, int anchor,
                                         int divisor, int width, Noise& random, const Expect& expect) {
    const int size = int(kernel.size()), before = size - 1 - anchor;
    Surrounded<int16_t> src({width, 2}, {row * before, !row * before, row * anchor, !row * anchor}, random);
    std::vector<int16_t> dst(2 * width);
    ASSERT_EQ((row ? zelImgFilterRow_16s_c1 : zelImgFilterColumn_16s_c1)(src.region(), src.step(), dst.data(),
                                                                         2 * width, {width, 2}, kernel.data(),
                                                                         size, anchor, divisor),
              0);
    for (int i = 0; i < 2 * width; ++i) {
        int64_t sum = 0;
        for (int k = 0; k < size; ++k)
            sum += kernel[k] * src.at(i % width + row * (anchor - k), i / width + !row * (anchor - k));
        expect(sum, dst[i]);
    }
}

TEST_P(EveryLevel, PyramidKernelsAreExact) {
    Noise random;
    for (int width = 1; width <= 70; ++width)
        for (bool row : {true, false}) {
            const auto expect_exact_by = [](int divisor) {
                return
                    [=](int64_t sum, int16_t result) { EXPECT_EQ(result, expected<int16_t>(sum, divisor)); };
            };
            filter_line(row, {1, 2, 1}, 1, 2, width, random, expect_exact_by(2));
            filter_line(row, {1, 4, 6, 4, 1}, 2, 8, width, random, expect_exact_by(8));
        }
}

TEST_P(EveryLevel, LinesOf16BitsAreRightWithinRounding) {
    Noise random;
    for (int round = 0; round < 300; ++round) {
        std::vector<int32_t> kernel(between(1, 30, random));
        for (int32_t& tap : kernel) tap = between(-20, 60, random);
        const int divisor = between(1, 90, random) * (round % 3 ? 1 : -1);
        filter_line(round % 2, kernel, between(-2, int(kernel.size()) + 1, random), divisor,
                    between(1, 40, random), random, [&](int64_t sum, int16_t result) {
                        ASSERT_NEAR(result, std::clamp(double(sum) / divisor, -32768.0, 32767.0), 0.6);
                    });
    }
}

// Sums next to a half show in which order the level adds. The kernels consist of ones.
TEST_P(EveryLevel, LinesOf16BitsAddInTheOrderOfTheLevel) {
    constexpr int any = INT32_MIN;
    const struct {
        bool row;
        int divisor;
        std::vector<int16_t> samples;
        int portable, sse, avx, avx2;
    } cases[] = {
        {false, 6, {55, -11, 15, 86, -10}, 22, 22, 22, 22},
        {false, 6, {-41, 27, -91, 79, -13, 84}, 8, 8, 7, 8},
        {false, 10, {-139, 140, -228, 272}, 4, 4, 4, 5},
        {true, 6, {-262, -25, 32}, -42, -43, -42, -42},
        {true, 6, {222, 380, 385}, 164, 164, 164, 165},
        {false, 6, {72, -80, 96, 43, 47, -19, -12}, any, any, 24, any},
        {false, 6, {78, -10, 53, 28, 49, 17, -82, -76}, any, any, 10, any},
        {false, 6, {23, -7, 45, 41, -49, 29, 5, 24}, any, any, 18, 19},
        {false, 6, {-9, -51, 45, -76, 2, 70, -53, -17, 94, 32, -52, 24}, any, 2, any, any},
        {true, 6, {-7, 49, -86, 29, -46, -91, -78, 11}, any, any, -36, any},
        {true, 6, {-29, 20, -34, -51, 77, 54, -12, 14}, any, any, 6, any},
        {true, 6, {-5, 20, -37, -3, 39, -74, 46, -37}, any, any, any, -9},
        {true, 6, {-50, 79, 35, 11, -95, -4, 62, 5, 35, 57}, any, any, any, 23},
    };
    for (const auto& c : cases) {
        const int size = int(c.samples.size()), wanted = GetParam() == zelCpuLevelPortable ? c.portable
                                                         : GetParam() < zelCpuLevelAvx     ? c.sse
                                                         : GetParam() == zelCpuLevelAvx    ? c.avx
                                                                                           : c.avx2;
        const std::vector<int32_t> ones(size, 1);
        int16_t result;
        const auto filter = c.row ? zelImgFilterRow_16s_c1 : zelImgFilterColumn_16s_c1;
        ASSERT_EQ(filter(c.samples.data(), c.row ? 2 * size : 2, &result, 2, {1, 1}, ones.data(), size,
                         size - 1, c.divisor),
                  0);
        if (wanted != any) EXPECT_EQ(result, wanted) << size << " samples from " << c.samples[0];
    }
}

TEST_P(EveryLevel, IntegerKernelsRefuseInOrder) {
    uint8_t src[64]{}, dst[8]{7};
    const int32_t kernel[] = {1, 1, 1};
    const struct {
        const uint8_t* src;
        int width, size, divisor, src_step, dst_step, row, column;
    } cases[] = {
        {nullptr, 0, 0, 0, 0, 0, -8, -8}, {src, 0, 3, 0, 0, 0, -6, -6},    {src, 6, 0, 0, 0, 0, -6, -6},
        {src, 6, 3, 0, 0, 0, -51, -51},   {src, 6, 3, 1, 7, 6, -14, 0},    {src, 6, 3, 1, 5, 6, -14, -14},
        {src, 6, 3, 1, 8, 5, -14, -14},   {src, 6, 3, 1, -8, 6, -14, -14},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(zelImgFilterRow_8u_c1(c.src, c.src_step, dst, c.dst_step, {c.width, 1}, kernel, c.size, 1,
                                        c.divisor),
                  c.row);
        if (c.column)
            EXPECT_EQ(zelImgFilterColumn_8u_c1(c.src, c.src_step, dst, c.dst_step, {c.width, 1}, kernel,
                                               c.size, 0, c.divisor),
                      c.column);
    }
    EXPECT_EQ(dst[0], 7);
    // Lines of 16 bits look at the kernel first.
    int16_t line[4]{};
    EXPECT_EQ(zelImgFilterRow_16s_c1(nullptr, 8, line, 8, {4, 1}, kernel, 0, 0, 0), zelStsSizeErr);
    EXPECT_EQ(zelImgFilterColumn_16s_c1(nullptr, 8, line, 8, {4, 1}, kernel, 3, 0, 0), zelStsDivisorErr);
    EXPECT_EQ(zelImgFilterRow_16s_c1(line, 8, line, 8, {4, 1}, nullptr, 0, 0, 0), zelStsNullPtrErr);
    EXPECT_EQ(zelImgFilterRow_16s_c1(line, 11, line, 8, {4, 1}, kernel, 3, 0, 1), zelStsStepErr);
}

TEST_P(EveryLevel, SobelFollowsItsFormula) {
    Noise random;
    const struct {
        OneSource<int16_t>* filter;
        int right, below;   // which way x and y count
    } directions[] = {{zelImgFilterSobelX_16s_c1, -1, 0}, {zelImgFilterSobelY_16s_c1, 0, 1}};
    for (const auto& [filter, right, below] : directions)
        for (int width = 1; width <= 70; ++width) {
            constexpr int height = 3;
            const int src_step = 2 * width + 5, dst_step = 2 * width + 1;   // odd
            std::vector<uint8_t> src((height + 1) * src_step + 2 * width + 4);
            std::vector<uint8_t> dst((height - 1) * dst_step + 2 * width, 77);
            const auto at = [&](int x, int y) { return &src[(y + 1) * src_step + 2 * (x + 1)]; };
            for (int y = -1; y <= height; ++y)
                for (int x = -1; x <= width; ++x) {
                    const int16_t samples[] = {-32768, 32767, random.sample<int16_t>(),
                                               int16_t(between(-99, 99, random))};
                    memcpy(at(x, y), &samples[between(0, 3, random)], 2);
                }
            ASSERT_EQ(filter(reinterpret_cast<const int16_t*>(at(0, 0)), src_step,
                             reinterpret_cast<int16_t*>(dst.data()), dst_step, {width, height}),
                      0);
            ASSERT_TRUE(upper_halves_are_clean());
            for (int y = 0; y < height; ++y) {
                for (int x = 0; x < width; ++x) {
                    int sum = 0;
                    for (int i = -1; i <= 1; ++i)
                        for (int j = -1; j <= 1; ++j) {
                            int16_t sample;
                            memcpy(&sample, at(x + j, y + i), 2);
                            sum += (right * j * (2 - i * i) + below * i * (2 - j * j)) * sample;
                        }
                    int16_t found;
                    memcpy(&found, &dst[y * dst_step + 2 * x], 2);
                    ASSERT_EQ(found, std::clamp(sum, -32768, 32767))
                        << "at " << x << ", " << y << " of " << width;
                }
                if (y < height - 1) ASSERT_EQ(dst[y * dst_step + 2 * width], 77);
            }
        }
}

TEST_P(EveryLevel, SobelHasItsDirectionsAndRefusesInOrder) {
    const int16_t src[] = {100, 0, 0, 100, 0, 0, 100, 0, 0}, below[] = {0, 0, 0, 0, 0, 0, 100, 100, 100};
    int16_t dst = 0;
    EXPECT_EQ(zelImgFilterSobelX_16s_c1(src + 4, 6, &dst, 2, {1, 1}), 0);
    EXPECT_EQ(dst, 400);
    EXPECT_EQ(zelImgFilterSobelY_16s_c1(below + 4, 6, &dst, 2, {1, 1}), 0);
    EXPECT_EQ(dst, 400);
    const struct {
        const int16_t* src;
        int width, src_step, dst_step, status;
    } cases[] = {
        {nullptr, 0, 0, 0, -8}, {src + 4, 0, 0, 0, -6}, {src + 4, 1, 0, 2, -14}, {src + 4, 1, 6, -2, -14}};
    for (const auto& filter : {zelImgFilterSobelX_16s_c1, zelImgFilterSobelY_16s_c1}) {
        for (const auto& c : cases)
            EXPECT_EQ(filter(c.src, c.src_step, &dst, c.dst_step, {c.width, 1}), c.status);
        EXPECT_EQ(filter(src + 4, 6, nullptr, 2, {1, 1}), -8);
    }
    EXPECT_EQ(dst, 400);
}
}
