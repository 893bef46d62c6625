#include "core/colour.h"

#include <gtest/gtest.h>

#include "core/image.h"

namespace {
TEST(Colour, PixelsHaveTheirKnownValues) {
    const std::pair<Pixel, Pixel> to_rgb[] = {
        {{128, 0, 0}, {128, 128, 128}}, {{0, -128, -128}, {0, 135, 0}}, {{255, 0, 127}, {255, 164, 255}}};
    for (const auto& [yuv, rgb] : to_rgb) EXPECT_EQ(ko_qv_yuv_to_rgb_q12(yuv[0], yuv[1], yuv[2]), rgb);
}

TEST(Colour, MatricesAddLumaAfterTheRounding) {
    const int16_t luma_is_one[] = {2048, 0, 2871, 2048, 1024, 0, 2048, 32767, 32767};
    const int16_t luma_is_not[] = {2048, 0, 2871, 2048, 1024, 0, 2047, 32767, 32767};
    EXPECT_EQ(ko_qv_apply_color_matrix(luma_is_one, 11, {100, 0, 10}), (Pixel{114, 100, 260}));
    EXPECT_EQ(ko_qv_apply_color_matrix(luma_is_one, 11, {1, 1, 0})[1], 1);
    EXPECT_EQ(ko_qv_apply_color_matrix(luma_is_not, 11, {1, 1, 0})[1], 2);
    EXPECT_EQ(ko_qv_apply_color_matrix(luma_is_one, 11, {0, 32767, 32767})[2], 32767);
}

// 5 x 3 pixels of one colour; the last column and row have none of their own.
std::array<int, 3> through(void (*convert)(const View<const uint8_t>&, const View<uint8_t>&), Layout from,
                           Layout to, const std::array<int, 3>& colour) {
    const Picture src(from, {5, 3}), dst(to, {5, 3});
    for (int i = 0; i < 3; ++i)
        for (int y = 0; y < src->planes[i].height; ++y)
            std::fill_n(src->planes[i].row(y), src->planes[i].width, uint8_t(colour[i]));
    convert(src, dst);
    std::array<int, 3> result;
    for (int i = 0; i < 3; ++i) {
        const Plane<uint8_t>& plane = dst->planes[i];
        result[i] = plane.row(plane.height - 1)[plane.width - 1];
        EXPECT_EQ(plane.row(0)[0], result[i]);
    }
    return result;
}

TEST(Colour, PlanesAreRoundedInTheirOwnWay) {
    constexpr Layout yuv = Layout::yuv420, rgb = Layout::rgb;
    EXPECT_EQ(through(ko_qv_yuv420_to_rgb, yuv, rgb, {0, 0, 0})[1], 136);
    EXPECT_EQ(through(ko_qv_yuv420_to_rgb, yuv, rgb, {1, 0, 0})[1], 137);
}

TEST(Colour, TwoByTwoPixelsShareTheirMean) {
    const Picture rgb(Layout::rgb, {4, 2}), yuv(Layout::yuv420, {4, 2});
    for (int y = 0; y < 2; ++y)
        for (int x = 0; x < 4; ++x) {
            rgb->planes[0].row(y)[x] = rgb->planes[1].row(y)[x] = 0;
            rgb->planes[2].row(y)[x] = x < 2 ? 20 + 2 * x : 40;   // U 138, 139, 148, 148
        }
    rgb_to_yuv(rgb, yuv);
    EXPECT_EQ(yuv->planes[1].row(0)[0], 138);   // 138.5 goes to the even number
    EXPECT_EQ(yuv->planes[1].row(0)[1], 148);
}
}
