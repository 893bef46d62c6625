#include "spare/exposure_weights.h"

#include <gtest/gtest.h>

#include "scenes/picture.h"

// Both exposures are flat, so that every level of their pyramids has the same weights.
TEST(ExposureWeights, FollowTheLumaOfTwoExposures) {
    constexpr ZelSize size{40, 30};
    const auto flat = [&](int luma) { return picture_of<uint8_t>(size, [=](int, int) { return luma; }); };
    const struct {
        int dark, middle;
        std::array<int, 3> weights;
    } cases[] = {{0, 0, {0, 3277, 4914}},         // the bright exposure shows shadows
                 {108, 80, {4096, 3276, 1638}},   // 6553 * 4095 / 8192 = 3275.7
                 {200, 200, {8191, 0, 0}}};
    for (const auto& c : cases) {
        const auto weights =
            ko_qv_weights_compute(flat(c.dark), flat(c.middle), {3, 5}, ExposureWeights(LumaBlendSettings()));
        for (int i = 0; i < 3; ++i)
            for (const auto& [x, y] : {std::pair{0, 0}, {39, 29}, {0, 30}})   // the second level begins below
                EXPECT_EQ(weights[i]->row(y)[x], c.weights[i])
                    << "exposure " << i << " at " << x << ", " << y;
    }
}
