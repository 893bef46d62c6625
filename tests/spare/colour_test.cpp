#include "spare/colour.h"

#include <gtest/gtest.h>

#include "core/image.h"

TEST(ColourOfPixels, HasItsKnownValues) {
    const std::pair<Pixel, Pixel> cases[] = {{{255, 255, 255}, {255, 0, 0}},
                                             {{128, 128, 128}, {129, 0, 0}},
                                             {{0, 0, 0}, {0, 0, 0}},
                                             {{255, 255, 0}, {228, -128, 21}}};
    for (const auto& [rgb, yuv] : cases) EXPECT_EQ(ko_qv_rgb_to_yuv_q12(rgb[0], rgb[1], rgb[2]), yuv);
}

TEST(ColourOfTheUnit, HasConstantsOfItsOwn) {
    const Picture rgb(Layout::rgb, {2, 2}), yuv(Layout::yuv420, {2, 2});
    for (int i = 0; i < 3; ++i)
        for (int y = 0; y < 2; ++y) std::fill_n(rgb->planes[i].row(y), 2, uint8_t(i == 1 ? 69 : 0));
    ko_qv_convert_planes(rgb, yuv);
    EXPECT_EQ(yuv->planes[0].row(1)[1], 40);
    EXPECT_EQ(yuv->planes[1].row(0)[0], 105);   // 128 - 22.86
    EXPECT_EQ(yuv->planes[2].row(0)[0], 99);    // 128 - 28.89
}
