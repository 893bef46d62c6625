#include "spare/ull_v1_stage.h"

#include <gtest/gtest.h>

#include "engines/enhance/guided_filter.h"
#include "engines/enhance/sce.h"
#include "scenes/picture.h"
#include "spare/sce_ipu.h"
#include "tests/support/same_samples.h"

TEST(UllV1Stage, TheModeTellsWhatFollowsTheBlend) {
    const auto blend = [] { return still_life({200, 100}, 0.01f, 1); };
    const Nv12Image before = blend(), expected = blend();
    const UllV1Settings s = ko_qv_set_algo_params(ull_v1_defaults, {0, 32, 1, 0, 0, 0, 0, nullptr, 0}, 4);
    const auto result = [&](int mode) {
        Nv12Image picture = blend();
        ko_qv_ull_v1_sce_stage(mode, ull_v1_defaults, s, picture);
        return picture;
    };
    for (const int mode : {0, 4}) EXPECT_TRUE(same_samples(result(mode), before)) << mode;
    ko_qv_sce(s.sce, expected);
    EXPECT_TRUE(same_samples(result(2), expected));
    ko_qv_sce_ipu_ref(s.sce, before, expected);
    EXPECT_TRUE(same_samples(result(3), expected));
    const Nv12Image filtered = result(1);
    ko_qv_guided_filter_tiled({.scale = 1,
                               .radius = 1,
                               .epsilon = 62,
                               .linear_enable = true,
                               .linear_thr0 = 0,
                               .linear_thr1 = 8,
                               .linear_gain = 2},
                              before.luma, expected.luma);
    EXPECT_TRUE(same_samples(filtered.luma, expected.luma));
    EXPECT_FALSE(same_samples(filtered.chroma, before.chroma));
}
