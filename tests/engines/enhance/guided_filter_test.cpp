#include "engines/enhance/guided_filter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>

#include "core/error.h"
#include "scenes/picture.h"
#include "tests/support/same_samples.h"

namespace {
Image<uint8_t> noise(ZelSize size) {
    std::mt19937 random(size.width);
    return picture_of<uint8_t>(size, [&](int x, int y) { return x * 3 + y + random() % 40; });
}

// A block's epsilon, in sixteenths
Grid<uint16_t> epsilons(ZelSize size, int block, const std::function<int(int x, int y)>& formula) {
    return grid_of<uint16_t>({(size.width + block - 1) / block, (size.height + block - 1) / block}, 1,
                             formula);
}

// The filter's definition, sample by sample
double filtered(Plane<const uint8_t> p, const GuidedFilterParams& f, int x, int y) {
    const int side = 1 << f.scale, width = 2 * f.radius + 1;
    const auto mean = [](int left, int top, int length, const auto& value) {
        double sum = 0;
        for (int j = 0; j < length; ++j)
            for (int i = 0; i < length; ++i) sum += value(left + i, top + j);
        return sum / (length * length);
    };
    const auto sample = [&](int i, int j) -> double {
        return p.nearest_row(j)[std::clamp(i, 0, p.width - 1)];
    };
    const auto line = [&](int i, int j, bool slope) {   // of a block, by those around it
        const auto around = [&](const auto& value) {
            return mean(side * (i - f.radius), side * (j - f.radius), side * width, value);
        };
        const double m = around(sample),
                     variance = around([&](int u, int v) { return std::pow(sample(u, v) - m, 2); }),
                     a = variance ? variance / (variance + f.epsilon) : 0;
        return slope ? a : m - a * m;
    };
    const auto coefficient = [&](bool slope) {
        const auto at = [&](int i, int j) {
            return f.mean_coefficients ? mean(i - f.radius, j - f.radius, width,
                                              [&](int u, int v) { return line(u, v, slope); })
                                       : line(i, j, slope);
        };
        // Linearly between the middles of blocks
        const double u = (x + 0.5) / side - 0.5, v = (y + 0.5) / side - 0.5;
        const int i = int(std::floor(u)), j = int(std::floor(v));
        const auto across = [&](int row) {
            return u == i ? at(i, row) : at(i, row) * (i + 1 - u) + at(i + 1, row) * (u - i);
        };
        return v == j ? across(j) : across(j) * (j + 1 - v) + across(j + 1) * (v - j);
    };
    return coefficient(true) * sample(x, y) + coefficient(false);
}

TEST(GuidedFilter, EverySampleFollowsItsDefinition) {
    for (const ZelSize size : {ZelSize{1, 1}, {7, 3}, {60, 41}})
        for (const GuidedFilterParams& params : {GuidedFilterParams{.radius = 1, .epsilon = 120},
                                                 {.radius = 4, .epsilon = 0},
                                                 {.radius = 2, .epsilon = 700, .mean_coefficients = true},
                                                 {.scale = 1, .radius = 2, .epsilon = 655},
                                                 {.scale = 2, .radius = 0, .epsilon = 70},
                                                 {.scale = 3, .radius = 1, .epsilon = 65}}) {
            const Image<uint8_t> src = noise(size), out(size);
            ko_qv_guided_filter_tiled(params, src, out);
            for (int y = 0; y < size.height; ++y)
                for (int x = 0; x < size.width; ++x)
                    ASSERT_NEAR(out->row(y)[x], filtered(src, params, x, y), 0.52)
                        << size.width << ", " << params.scale << ", " << params.radius << ": " << x << ", "
                        << y;
        }
}

TEST(GuidedFilter, ConstantPlanesStay) {
    const Image<uint8_t> src = picture_of<uint8_t>({33, 18}, [](int, int) { return 77; });
    for (const int epsilon : {0, 1, 40, 65535, 1 << 20}) {
        const Image<uint8_t> out({33, 18});
        for (int scale = 0; scale < 4; ++scale) {
            ko_qv_guided_filter_tiled({.scale = scale, .radius = 2, .epsilon = epsilon}, src, out);
            EXPECT_TRUE(same_samples(out, src)) << epsilon << ", " << scale;
        }
        const auto all = epsilons({33, 18}, 8, [=](int, int) { return std::min(epsilon, 65535); });
        smooth_by_epsilons(all, 8, src, out);
        EXPECT_TRUE(same_samples(out, src)) << epsilon;
    }
}

TEST(GuidedFilter, DetailIsPutBack) {
    // A filter that makes everything flat, and an original that differs from it by `detail`
    const auto result = [](int detail) {
        const Image<uint8_t> src =
            picture_of<uint8_t>({9, 9}, [&](int x, int y) { return x == 4 && y == 4 ? 100 + detail : 100; });
        const Image<uint8_t> out({9, 9});
        ko_qv_guided_filter_tiled({.radius = 4,
                                   .epsilon = 65535,
                                   .linear_enable = true,
                                   .linear_thr0 = 10,
                                   .linear_thr1 = 30,
                                   .linear_gain = 1},
                                  src, out);
        return int(out->row(4)[4]);
    };
    EXPECT_EQ(result(5), 99);   // turned around
    EXPECT_EQ(result(10), 100);
    EXPECT_EQ(result(20), 110);   // half of it
    EXPECT_EQ(result(30), 130);
    const Image<uint8_t> plane({4, 4});
    for (const auto& [low, high, gain] : {std::tuple{5, 5, 1.0f}, {9, 5, 1.0f}, {0, 9, 16.0f}})
        EXPECT_THROW(
            ko_qv_guided_filter_tiled(
                {.linear_enable = true, .linear_thr0 = low, .linear_thr1 = high, .linear_gain = gain}, plane,
                plane),
            Error);
}

TEST(GuidedFilter, BoxesAreAsLargeAsTheirSumsAllow) {
    const Image<uint8_t> src = picture_of<uint8_t>({3, 3}, [](int x, int) { return 255 - x; }), out({3, 3});
    const GuidedFilterParams largest{.radius = 90, .epsilon = 40};
    ko_qv_guided_filter_tiled(largest, src, out);
    EXPECT_NEAR(out->row(1)[1], filtered(src, largest, 1, 1), 0.52);
    EXPECT_THROW(ko_qv_guided_filter_tiled({.radius = 91}, src, out), Error);
    EXPECT_THROW(ko_qv_guided_filter_tiled({.scale = 3, .radius = 11}, src, out), Error);
}

TEST(GuidedFilter, TheFixedFormFollowsItsDefinition) {
    for (const ZelSize size : {ZelSize{2, 2}, {5, 3}, {70, 31}, {1100, 9}})
        for (const int block : {4, 8}) {
            const Image<uint8_t> picture = noise(size), result(size);
            const auto of_blocks = epsilons(size, block, [](int x, int y) { return 100 * (x + 3 * y + 4); });
            smooth_by_epsilons(of_blocks, block, picture, result);
            const auto on_line = [&](int i, int j, double value) {
                i = std::min(i, size.width / 2 - 1);
                double sum = 0, squares = 0;
                for (int v = 2 * j - 2; v <= 2 * j + 2; ++v)
                    for (int u = 2 * i - 2; u <= 2 * i + 2; ++u) {
                        const double sample = picture->nearest_row(v)[std::clamp(u, 0, size.width - 1)];
                        sum += sample, squares += sample * sample;
                    }
                const double x = (2 * i + 1.0) / block - 0.5, y = (2 * j + 1.0) / block - 0.5;   // in blocks
                const double mean = sum / 25, variance = squares / 25 - mean * mean,
                             slope = variance / (variance + 4 / 3.0 * 100 * (x + 3 * y + 4) / 16);
                return mean + slope * (value - mean);
            };
            for (int y = 0; y < size.height; ++y)
                for (int x = 0; x < size.width; ++x) {
                    double sum = 0;
                    for (const int i : {x / 2, (x + 1) / 2})
                        for (const int j : {y / 2, (y + 1) / 2}) sum += on_line(i, j, picture->row(y)[x]);
                    ASSERT_NEAR(result->row(y)[x], sum / 4, 0.52)
                        << size.width << ", " << block << ": " << x << ", " << y;
                }
        }
}

TEST(GuidedFilter, TheFixedFormKeepsThinLinesWhereverTheyAre) {
    for (const ZelSize size : {ZelSize{16, 12}, {17, 13}})
        for (const bool is_row : {false, true})
            for (int at = 0; at < (is_row ? size.height : size.width); ++at) {
                const auto is_on_line = [&](int x, int y) { return (is_row ? y : x) == at; };
                const Image<uint8_t> result(size);
                smooth_by_epsilons(
                    epsilons(size, 8, [](int, int) { return 8 * epsilon_one; }), 8,
                    picture_of<uint8_t>(size, [&](int x, int y) { return is_on_line(x, y) ? 140 : 100; }),
                    result);
                for (int y = 0; y < size.height; ++y)
                    for (int x = 0; x < size.width; ++x)
                        ASSERT_NEAR(result->row(y)[x], is_on_line(x, y) ? 140 : 100, 2)
                            << (is_row ? "row " : "column ") << at << " of " << size.width << " x "
                            << size.height << ", at " << x << ", " << y;
            }
}
}
