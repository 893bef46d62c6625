#include "spare/histogram.h"

#include <gtest/gtest.h>

#include "scenes/picture.h"

namespace {
TEST(HistogramMatch, FollowsTheShares) {
    Distribution from, to;
    for (int i = 0; i < 256; ++i) from[i] = i, to[i] = std::min(2 * i, 255);
    const auto match = ko_qv_histogram_match(from, to);
    EXPECT_EQ(match[0], 0);
    EXPECT_EQ(match[101], 50);   // as near as 51, and first
    EXPECT_EQ(match[200], 100);
    EXPECT_EQ(match[255], 128);
}

TEST(SubsampledHistogram, CountsOnePixelOfFour) {
    const auto plane = picture_of<uint8_t>({5, 3}, [](int x, int y) { return x + 10 * y; });
    Histogram expected{};
    expected[0] = expected[2] = 1;
    EXPECT_EQ(ko_qv_compute_histogram_subsampled(plane), expected);
}

TEST(WideHistogram, CountsWhatLiesBetweenItsEnds) {
    const auto plane = picture_of<uint16_t>({5, 3}, [](int x, int y) { return 100 * x + y; });
    EXPECT_EQ(ko_qv_compute_histogram_16u(plane, 4, 100, 300), (std::vector<uint32_t>{3, 0, 3, 0}));
    const std::vector<uint32_t> each = ko_qv_compute_histogram_16u(plane, 1024, 0, 1024);
    EXPECT_EQ(each[402], 1);
    EXPECT_EQ(each[403], 0);
}

TEST(WideHistogram, MatchesABrighterPicture) {
    const auto histogram = [](int light) {
        const auto plane = picture_of<uint16_t>({50, 8}, [=](int x, int y) { return light * (x + 10 * y); });
        return ko_qv_histogram_cdf(ko_qv_compute_histogram_16u(plane, 1024, 0, 1024), 10);
    };
    const std::vector<uint32_t> once = histogram(1), eightfold = histogram(8);
    EXPECT_EQ(once[0], 1023 / 400);
    EXPECT_EQ(once[1023], 1023);
    const std::vector<int> match = ko_qv_histogram_match(once, eightfold);
    for (const int level : {0, 1, 50, 119}) EXPECT_EQ(match[level], 8 * level) << level;
}
}
