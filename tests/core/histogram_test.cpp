#include "core/histogram.h"

#include <gtest/gtest.h>

#include "scenes/picture.h"

namespace {
TEST(Histogram, DistributionsEndAtTheTop) {
    const Image<uint8_t> image =
        picture_of<uint8_t>({7, 3}, [](int x, int y) { return x < 5 ? 10 : 100 + y; });
    const Histogram histogram = ko_qv_compute_histogram(image);
    EXPECT_EQ(histogram[10], 15);
    EXPECT_EQ(histogram[101], 2);
    const Distribution distribution = ko_qv_histogram_cdf(histogram, 8);
    EXPECT_EQ(distribution[9], 0);
    EXPECT_EQ(distribution[10], 15 * 255 / 21);
    EXPECT_EQ(distribution[255], 255);
    EXPECT_EQ(ko_qv_histogram_cdf({}, 28)[255], 0);   // of an empty picture
}

TEST(Histogram, TailsLoseWholeLevels) {
    Histogram a{}, b{};
    a[0] = 4, a[3] = 4, a[100] = 10, a[250] = 1, a[254] = 2;
    b[5] = 10, b[90] = 9, b[255] = 1;
    ko_qv_histogram_clip_tails(a, b, 2, 250);   // 4 dark samples in a, 2 bright ones
    EXPECT_EQ(a[0], 0);
    EXPECT_EQ(a[1], 4);
    EXPECT_EQ(a[3], 4);
    EXPECT_EQ(b[5], 0);
    EXPECT_EQ(b[6], 10);
    EXPECT_EQ(a[253], 2);
    EXPECT_EQ(b[90], 0);
    EXPECT_EQ(b[89], 10);
}
}
