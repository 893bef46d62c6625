#include "spare/histogram.h"

#include <gtest/gtest.h>

#include "scenes/picture.h"

TEST(WideHistogram, CountsWhatLiesBetweenItsEnds) {
    const auto plane = picture_of<uint16_t>({5, 3}, [](int x, int y) { return 100 * x + y; });
    EXPECT_EQ(ko_qv_compute_histogram_16u(plane, 4, 100, 300), (std::vector{3, 0, 3, 0}));
    const std::vector<int> each = ko_qv_compute_histogram_16u(plane, 1024, 0, 1024);
    EXPECT_EQ(each[402], 1);
    EXPECT_EQ(each[403], 0);
}
