#include "spare/chroma_mask.h"

#include <gtest/gtest.h>

TEST(ChromaMask, LinesEndAtTheUpperThreshold) {
    const std::array<uint8_t, 256> weights = weights_by_points({80, 120, 255, 55});
    const std::pair<int, int> points[] = {{0, 255}, {80, 255}, {90, 205}, {112, 95}, {120, 55}, {255, 55}};
    for (const auto& [code, weight] : points) EXPECT_EQ(weights[code], weight) << code;
}
