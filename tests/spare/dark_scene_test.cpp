#include "spare/dark_scene.h"

#include <gtest/gtest.h>

#include "scenes/picture.h"

TEST(DarkScene, NearlyAllTonesHaveToBeDark) {
    const struct {
        int black, dim, shade;   // percent of the pixels that are up to 10, 35 and 80
        bool is_dark;
    } scenes[] = {{6, 51, 96, true}, {5, 51, 96, false}, {6, 50, 96, false}, {6, 51, 95, false}};
    for (const auto& scene : scenes) {
        const auto luma = picture_of<uint8_t>({100, 2}, [&](int x, int) {
            return x < scene.black ? 10 : x < scene.dim ? 11 + x % 25 : x < scene.shade ? 36 + x % 45 : 81;
        });
        EXPECT_EQ(ko_qv_sce_is_scene_dark(luma), scene.is_dark)
            << scene.black << ", " << scene.dim << ", " << scene.shade;
    }
}
