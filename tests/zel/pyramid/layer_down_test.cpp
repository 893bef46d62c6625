#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "tests/support/noise.h"
#include "zel/pyramid/operations.h"

namespace {
using Taps = std::vector<int16_t>;
using Pixels = std::vector<uint8_t>;

// Reduces without a byte to spare on either side.
Pixels reduced(const Pixels& src, ZelSize src_size, float rate, const Taps& kernel,
               ZelStatus created = zelStsNoErr) {
    ZelPyramidLayerDownState* state;
    EXPECT_EQ(
        zelImgPyramidLayerDownCreate_8u_c1(&state, src_size, rate, kernel.data(), int(kernel.size()), 2),
        created);
    ZelSize size;
    EXPECT_EQ(zelImgPyramidDownRoi(src_size, &size, rate), zelStsNoErr);
    const int step = size.width + 3;
    Pixels dst(step * size.height - 3, 77), result;
    EXPECT_EQ(
        zelImgPyramidLayerDown_8u_c1(src.data(), src_size.width, src_size, dst.data(), step, size, state),
        zelStsNoErr);
    EXPECT_EQ(zelImgPyramidLayerDownFree_8u_c1(state), zelStsNoErr);
    for (int i = 0; i < int(dst.size()); ++i)
        if (i % step < size.width)
            result.push_back(dst[i]);
        else
            EXPECT_EQ(dst[i], 77) << "beside row " << i / step;
    return result;
}

// Smooths along one axis, walking back wherever an edge is reached.
std::vector<double> smoothed(const std::vector<double>& line, const Taps& kernel) {
    const int size = int(line.size()), radius = int(kernel.size()) / 2;
    double sum = 0;
    for (int tap : kernel) sum += tap;
    std::vector<double> result(size);
    for (int x = 0; x < size; ++x)
        for (int direction : {-1, 1}) {
            result[x] += kernel[radius] / sum * line[x] / 2;
            for (int i = 1, at = x, step = direction; i <= radius; ++i) {
                if (at + step < 0 || at + step >= size) step = -step;
                if (size > 1) at += step;
                result[x] += kernel[radius + i] / sum * line[at];
            }
        }
    return result;
}
double between(const std::vector<double>& line, double position) {
    const size_t i = size_t(position);
    return i + 1 < line.size() ? std::lerp(line[i], line[i + 1], position - i) : line.back();
}

TEST(ZelPyramidLayerDown, FollowsThePlainSum) {
    const Taps kernels[] = {{1, 2, 1},          {1, 4, 6, 4, 1},          {2, 8, 12, 8, 2},
                            {-1, 4, 10, 4, -1}, {1, 6, 15, 20, 15, 6, 1}, {1, 8, 28, 56, 70, 56, 28, 8, 1}};
    const ZelSize sizes[] = {{1, 1},  {2, 1}, {1, 7},  {2, 2},  {3, 4},   {4, 3},
                             {5, 30}, {6, 6}, {31, 5}, {9, 10}, {17, 16}, {70, 50}};
    Noise random;
    for (const Taps& kernel : kernels)
        for (const float rate : {1.25f, 1.5f, 2.f, 3.f, 10.f})
            for (const ZelSize size : sizes) {
                Pixels src(size.width * size.height);
                for (uint8_t& pixel : src) pixel = random.sample<uint8_t>();
                ZelSize small;
                ASSERT_EQ(zelImgPyramidDownRoi(size, &small, rate), zelStsNoErr);
                std::vector<std::vector<double>> columns(small.width);
                for (int y = 0; y < size.height; ++y) {
                    const auto row =
                        smoothed({src.begin() + y * size.width, src.begin() + (y + 1) * size.width}, kernel);
                    for (int x = 0; x < small.width; ++x)
                        columns[x].push_back(between(row, x * double{rate}));
                }
                const Pixels found = reduced(src, size, rate, kernel);
                for (int x = 0; x < small.width; ++x) {
                    const auto column = smoothed(columns[x], kernel);
                    for (int y = 0; y < small.height; ++y)
                        ASSERT_NEAR(found[y * small.width + x],
                                    std::clamp(between(column, y * double{rate}), 0., 255.), 1)
                            << "at " << x << ", " << y << " of " << size.width << " x " << size.height
                            << ", rate " << rate << ", " << kernel.size() << " taps from " << kernel[0];
                }
            }
}

TEST(ZelPyramidLayerDown, RoundsAsItsKernelAsks) {
    const auto ramp = [](int x) { return x; };
    const auto steep = [](int x) { return 10 * x; };
    const auto edge = [](int x) { return x < 7 ? 255 : 0; };
    const auto flat = [](int) { return 100; };
    const struct {
        Taps kernel;
        float rate;
        ZelSize size;
        int (*sample)(int x);
        Pixels row;
        ZelStatus created;
    } cases[] = {
        {{1, 4, 6, 4, 1}, 2, {7, 7}, ramp, {1, 2, 4, 5}, zelStsNoErr},
        {{2, 8, 12, 8, 2}, 2, {7, 7}, ramp, {1, 2, 4, 6}, zelStsNoErr},
        {{-1, 4, 10, 4, -1}, 2, {16, 8}, edge, {255, 255, 255, 207, 0, 0, 0, 0}, zelStsNoErr},
        {{1, 2, 1}, 1.5, {10, 10}, steep, {5, 15, 30, 45, 60, 75, 85}, zelStsNoErr},
        {{1, 2, 3}, 1.5, {10, 10}, steep, {5, 15, 30, 45, 60, 75, 85}, zelStsSymKernelExpected},
        {{-3, 8, -3}, 2, {9, 9}, flat, {100, 100, 100, 100, 100}, zelStsNoErr},
        {{-1, 2, -1}, 2, {9, 9}, flat, {0, 0, 0, 0, 0}, zelStsNoErr},
    };
    for (const auto& c : cases) {
        const auto [width, height] = c.size;
        Pixels src;
        for (int i = 0; i < width * height; ++i) src.push_back(uint8_t(c.sample(i % width)));
        const Pixels found = reduced(src, c.size, c.rate, c.kernel, c.created);
        for (size_t at = 0; at < found.size(); at += c.row.size())
            EXPECT_EQ(Pixels(&found[at], &found[at] + c.row.size()), c.row)
                << c.kernel[0] << " " << c.kernel[1] << " ...";
    }
}

TEST(ZelPyramidLayerDown, RatesBesideTwoFillTheWholeResult) {
    const struct {
        float rate;
        ZelSize size;
        size_t pixels;
    } cases[] = {{1.99999f, {64, 48}, 33 * 25}, {2.00001f, {198171, 1}, 99085}, {2, {64, 48}, 32 * 24}};
    for (const auto& c : cases)
        EXPECT_EQ(reduced(Pixels(c.size.width * c.size.height, 100), c.size, c.rate, {1, 4, 6, 4, 1}),
                  Pixels(c.pixels, 100))
            << c.rate;
}

TEST(ZelPyramidLayerDown, RefusesKernelsAndRates) {
    const Taps good{1, 4, 6, 4, 1}, even{1, 1, 1, 1}, single{1},
        wild{32767, -32768, -32768, 16386, 32767, 16386, -32768, -32768, 32767};   // adds up to 1
    const struct {
        ZelSize size;
        float rate;
        const Taps& kernel;
        int mode;
        ZelStatus status;
    } cases[] = {{{8, 0}, 0, good, 1, zelStsSizeErr},      {{8, 8}, 1, good, 2, zelStsBadArgErr},
                 {{8, 8}, 10.5, good, 2, zelStsBadArgErr}, {{8, 8}, NAN, good, 2, zelStsBadArgErr},
                 {{8, 8}, 2, good, 1, zelStsBadArgErr},    {{8, 8}, 2, even, 2, zelStsBadArgErr},
                 {{8, 8}, 2, single, 2, zelStsBadArgErr},  {{8, 8}, 2, wild, 2, zelStsBadArgErr}};
    ZelPyramidLayerDownState* state = nullptr;
    for (const auto& c : cases)
        EXPECT_EQ(zelImgPyramidLayerDownCreate_8u_c1(&state, c.size, c.rate, c.kernel.data(),
                                                     int(c.kernel.size()), c.mode),
                  c.status);
    EXPECT_EQ(zelImgPyramidLayerDownCreate_8u_c1(&state, {0, 0}, 2, nullptr, 3, 2), zelStsNullPtrErr);
    EXPECT_EQ(zelImgPyramidLayerDownCreate_8u_c1(nullptr, {0, 0}, 2, good.data(), 5, 2), zelStsNullPtrErr);
    EXPECT_EQ(state, nullptr);
    EXPECT_EQ(zelImgPyramidLayerDownFree_8u_c1(nullptr), zelStsNullPtrErr);
}

TEST(ZelPyramidLayerDown, ServesEveryLevelAndRefusesOtherPlanes) {
    const Taps kernel{1, 2, 1};
    ZelPyramidLayerDownState* state;
    ASSERT_EQ(zelImgPyramidLayerDownCreate_8u_c1(&state, {8, 6}, 2, kernel.data(), 3, 2), zelStsNoErr);
    const Pixels src(100, 50), untouched(25, 77);
    Pixels dst = untouched;
    const struct {
        const uint8_t* src;
        int src_step, dst_step;
        ZelSize from, to;
        ZelStatus status;
    } cases[] = {
        {nullptr, 0, 0, {0, 6}, {4, 3}, zelStsNullPtrErr}, {src.data(), 0, 0, {0, 6}, {4, 3}, zelStsSizeErr},
        {src.data(), 7, 4, {8, 6}, {5, 3}, zelStsStepErr}, {src.data(), 8, 3, {8, 6}, {4, 4}, zelStsStepErr},
        {src.data(), 8, 5, {8, 6}, {5, 3}, zelStsSizeErr}, {src.data(), 8, 5, {8, 6}, {4, 2}, zelStsSizeErr},
        {src.data(), 9, 5, {9, 6}, {5, 3}, zelStsSizeErr}, {src.data(), 8, 5, {8, 7}, {4, 4}, zelStsSizeErr}};
    for (const auto& c : cases)
        EXPECT_EQ(
            zelImgPyramidLayerDown_8u_c1(c.src, c.src_step, c.from, dst.data(), c.dst_step, c.to, state),
            c.status)
            << c.from.width << " x " << c.from.height << " to " << c.to.width << " x " << c.to.height;
    EXPECT_EQ(dst, untouched);
    EXPECT_EQ(zelImgPyramidLayerDown_8u_c1(src.data(), 8, {8, 6}, dst.data(), 4, {4, 3}, nullptr),
              zelStsNullPtrErr);

    const Pixels brighter(12, 200);
    EXPECT_EQ(zelImgPyramidLayerDown_8u_c1(src.data(), 8, {8, 6}, dst.data(), 4, {4, 3}, state), zelStsNoErr);
    EXPECT_EQ(zelImgPyramidLayerDown_8u_c1(brighter.data(), 4, {4, 3}, dst.data(), 2, {2, 2}, state),
              zelStsNoErr);
    EXPECT_EQ(Pixels(dst.begin(), dst.begin() + 4), Pixels(4, 200));
    EXPECT_EQ(zelImgPyramidLayerDownFree_8u_c1(state), zelStsNoErr);
}
}
