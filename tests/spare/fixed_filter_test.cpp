#include "spare/fixed_filter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "core/error.h"
#include "scenes/picture.h"

namespace {
Image<uint8_t> noise(ZelSize size) {
    std::mt19937 random(size.width);
    return picture_of<uint8_t>(size, [&](int x, int y) { return x * 3 + y + random() % 40; });
}

TEST(FixedFilter, HasItsRoundings) {
    // At half size, a window of 10 to 90 around a sample of 50 that repeats: a line of 334 / 354 and 3
    const Image<uint8_t> src =
        picture_of<uint8_t>({6, 6}, [](int x, int y) { return 10 + 10 * (x / 2) + 30 * (y / 2); });
    const Image<uint8_t> out({6, 6});
    ko_qv_guided_filter_sfnr_sse({.scale = 1, .epsilon = 40}, src, out);
    EXPECT_EQ(out->row(2)[2], 50);

    for (const ZelSize size : {ZelSize{2, 2}, {5, 3}, {70, 31}}) {
        const Image<uint8_t> picture = noise(size), result(size);
        ko_qv_guided_filter_sfnr_sse({.scale = 1, .epsilon = 300}, picture, result);
        const int columns = size.width / 2, last = size.height / 2 * 2 - 1;
        const auto guide = [&](int i, int j) -> float {
            return picture->row(std::clamp(2 * j, 0, last))[2 * std::clamp(i, 0, columns - 1)];
        };
        const auto line = [&](int i, int j, bool slope) {
            i = std::clamp(i, 0, columns - 1);
            float sum = 0, squares = 0;
            for (int u = i - 1; u <= i + 1; ++u) {
                float down = 0;
                for (int v = j - 1; v <= j + 1; ++v) sum += guide(u, v), down += guide(u, v) * guide(u, v);
                squares += std::nearbyint(down * (1.0f / 3));
            }
            const float mean = std::nearbyint(sum * (1.0f / 9)),
                        square = std::nearbyint(squares * (1.0f / 3));
            const float half = std::nearbyint(std::max(square - mean * mean, 0.0f) / 2);
            const float quotient = half * 32768 / (half + 150);
            return slope ? std::nearbyint(quotient)
                         : mean - std::nearbyint(std::nearbyint(mean * quotient) / 32768);
        };
        EXPECT_TRUE(result ==
                    picture_of<uint8_t>(
                        size,
                        [&](int x, int y) {
                            const auto at = [&](bool slope) {
                                const int i = x / 2, j = y / 2;
                                return std::nearbyint((line(i, j, slope) + line(i + x % 2, j, slope) +
                                                       line(i, j + y % 2, slope) +
                                                       line(i + x % 2, j + y % 2, slope)) /
                                                      4);
                            };
                            return std::min(std::nearbyint(at(true) * picture->row(y)[x] / 32768) + at(false),
                                            255.0f);
                        }))
            << size.width;
    }
}

TEST(FixedFilter, RefusesWhatTheOtherGuidedFilterCanDoAlone) {
    const Image<uint8_t> src = noise({8, 8}), out({8, 8});
    for (const GuidedFilterParams& params : {GuidedFilterParams{},
                                             {.scale = 1, .radius = 2},
                                             {.scale = 1, .mean_coefficients = true},
                                             {.scale = 1, .linear_enable = true}})
        EXPECT_THROW(ko_qv_guided_filter_sfnr_sse(params, src, out), Error);
}
}
