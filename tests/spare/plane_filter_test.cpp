#include "spare/plane_filter.h"

#include <gtest/gtest.h>

#include "scenes/picture.h"

namespace {
const Kernel mean_of_four{{1, 1, 1, 1}, 2, 2, 0, 0, 2}, box{std::vector<int32_t>(9, 1), 3, 3, 1, 1, 0};

Image<uint8_t> filtered(const Image<uint8_t>& src, const Kernel& kernel, Border border = {}) {
    Image<uint8_t> dst(src->size());
    ko_qv_filter_plane_bordered(src, dst, kernel, border);
    return dst;
}

TEST(PlaneFilter, SumsAreShiftedAndClamped) {
    constexpr ZelSize size{6, 4};
    const auto stripes = picture_of<uint8_t>(size, [](int x, int) { return 10 + x % 2; });
    const auto black = picture_of<uint8_t>(size, [](int, int) { return 0; });
    EXPECT_EQ(filtered(stripes, mean_of_four),
              picture_of<uint8_t>(size, [](int x, int) { return 10 + (x == 5); }));
    EXPECT_EQ(filtered(black, box, {zelBorderConstant, 255}),
              picture_of<uint8_t>(size, [](int x, int y) { return x % 5 == 0 || y % 3 == 0 ? 255 : 0; }));
    EXPECT_EQ(filtered(stripes, {{1}, 1, 1, 0, 0, 0}), stripes);
    EXPECT_EQ(filtered(stripes, {{-1}, 1, 1, 0, 0, 0}), black);
    // The kernel isn't turned: the left tap weighs the sample on the left.
    const auto ramp = picture_of<uint8_t>(size, [](int x, int) { return 20 * x; });
    EXPECT_EQ(filtered(ramp, {{1, 0, 0}, 3, 1, 1, 0, 0}),
              picture_of<uint8_t>(size, [](int x, int) { return 20 * std::max(x - 1, 0); }));
}

TEST(PlaneFilter, SixteenBitSumsReadTheBorderInMemory) {
    const auto src =
        picture_of<uint16_t>({5, 5}, [](int x, int y) { return x == 2 && y == 2 ? 65535 : 1000 * x; });
    const Image<uint16_t> dst({3, 3});
    ko_qv_plane_filter_pass(src->part({1, 1, 3, 3}), dst, {std::vector<int32_t>(9, 1), 3, 3, 1, 1, 3});
    EXPECT_EQ(dst->row(0)[0], 9067);   // (65535 + 7000) / 8 = 9066.9
    EXPECT_EQ(dst->row(1)[2], 11317);
    ko_qv_plane_filter_pass(src->part({1, 1, 3, 3}), dst, {std::vector<int32_t>(9, 70000), 3, 3, 1, 1, 0});
    EXPECT_EQ(dst->row(1)[1], 65535);
}

TEST(PlaneFilter, BlendsRoundEachProduct) {
    const struct {
        int a, b, weight, shift, result;
    } cases[] = {{100, 200, 0, 8, 200}, {100, 200, 128, 7, 100}, {100, 200, 128, 8, 150},
                 {1, 3, 128, 8, 1},     {255, 0, 255, 8, 254},   {0, 255, 255, 7, 0}};
    for (const auto& c : cases) {
        constexpr ZelSize size{17, 3};
        const auto flat = [&](int value) {
            return picture_of<uint8_t>(size, [=](int, int) { return value; });
        };
        const Image<uint8_t> a = flat(c.a), b = flat(c.b), weight = flat(c.weight);
        (c.shift == 7 ? ko_qv_parallel_plane_loop<7> : ko_qv_parallel_plane_loop<8>)(a, b, weight, b);
        EXPECT_EQ(b, flat(c.result)) << c.a << ", " << c.b << ", " << c.weight;
    }
}
}
