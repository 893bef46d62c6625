#include "engines/registration/pyramid.h"

#include <gtest/gtest.h>

#include "scenes/picture.h"
#include "tests/support/noise.h"

bool operator==(const ZelRect& a, const ZelRect& b) {
    return a.x == b.x && a.y == b.y && a.width == b.width && a.height == b.height;
}
void PrintTo(const ZelRect& r, std::ostream* out) {
    *out << r.width << "x" << r.height << " at " << r.x << ", " << r.y;
}

namespace {
// Without gaps, in a block of exactly its size: what reads or writes outside is found by the sanitizers.
struct Exact {
    explicit Exact(ZelSize size)
        : bytes(size.width * size.height), plane{bytes.data(), size.width, size.height, size.width} {}
    std::vector<uint8_t> bytes;
    Plane<uint8_t> plane;
};

// Three samples, of which the first pixel has but two, and the last one may lack a neighbour
double smoothed(int i, int length, const std::function<double(int)>& at) {
    if (i == 0) return (at(0) + at(std::min(1, length - 1))) / 2;
    return (at(2 * i - 1) + 2 * at(2 * i) + at(std::min(2 * i + 1, length - 1))) / 4;
}

TEST(Pyramid, HalvingSmoothsEveryPixel) {
    for (const ZelSize size : {ZelSize{64, 48}, {37, 21}, {38, 21}, {3, 2}, {2, 2}, {1, 5}, {5, 1}, {1, 1}})
        for (int rounding : {0, 1}) {
            const ZelSize half{(size.width + rounding) / 2, (size.height + rounding) / 2};
            if (!half.width || !half.height) continue;
            Exact src(size), dst(half);
            Noise random(1);
            for (uint8_t& byte : src.bytes) byte = random.sample<uint8_t>();
            ko_qv_downscale_2x(src.plane, dst.plane);
            for (int y = 0; y < half.height; ++y)
                for (int x = 0; x < half.width; ++x) {
                    const double exact = smoothed(y, size.height, [&](int row) {
                        return smoothed(x, size.width, [&](int c) { return src.plane.row(row)[c]; });
                    });
                    ASSERT_NEAR(dst.plane.row(y)[x], exact - 0.75, 0.85)   // rounds down, twice
                        << size.width << "x" << size.height << " at " << x << ", " << y;
                }
        }
}

TEST(Pyramid, DevicesFindTheLevels) {
    const struct {
        PyramidPlacement placement;
        ZelSize picture, buffer;
        std::vector<ZelRect> levels;
    } cases[] = {
        {PyramidPlacement::packed,
         {1920, 1080},
         {1920, 1620},
         {{0, 1080, 960, 540}, {960, 1080, 480, 270}, {960, 1350, 240, 135}, {960, 1485, 120, 67}}},
        {PyramidPlacement::side_by_side,
         {1920, 1080},
         {1728, 540},
         {{0, 0, 960, 540},
          {960, 0, 480, 270},
          {1472, 0, 240, 135},
          {1472, 135, 120, 68},
          {1472, 203, 60, 34}}},
        {PyramidPlacement::side_by_side, {3, 2}, {192, 1}, {{0, 0, 2, 1}, {64, 0, 1, 1}, {128, 0, 1, 1}}},
        {PyramidPlacement::compact, {15, 9}, {8, 8}, {{0, 0, 8, 5}, {0, 5, 4, 3}, {4, 5, 2, 2}}}};
    for (const auto& c : cases) {
        const PyramidLayout layout = pyramid_layout(c.picture, int(c.levels.size()) + 1, c.placement);
        EXPECT_EQ(layout.levels, c.levels);
        EXPECT_EQ(layout.buffer.width, c.buffer.width);
        EXPECT_EQ(layout.buffer.height, c.buffer.height);
    }
    const auto depth = [](int width, int height) { return ko_qv_pyr_get_depth({width, height}); };
    EXPECT_EQ(depth(1920, 1080), 10);
    EXPECT_EQ(depth(1023, 1023), 9);
    EXPECT_EQ(depth(1, 1), 0);
}

TEST(Pyramid, OneFrameHoldsAllLevels) {
    const Image<uint8_t> picture = noise<uint8_t>({96, 64});
    const Pyramid pyramid(picture, 5);
    Exact frame({96, 96});
    ko_qv_build_multires_pyramid(picture, 5, frame.plane);
    const ZelPoint places[] = {{0, 0}, {0, 64}, {64, 64}, {64, 80}, {64, 88}};
    for (int i = 0; i < 5; ++i)
        for (int y = 0; y < pyramid.level(i).height; ++y)
            EXPECT_EQ(memcmp(pyramid.level(i).row(y), frame.plane.row(places[i].y + y) + places[i].x,
                             pyramid.level(i).width),
                      0)
                << i;
    ko_qv_build_multires_pyramid(picture, 16, frame.plane);   // ends at the last pixel

    for (int levels : {0, 17}) EXPECT_ANY_THROW(ko_qv_build_multires_pyramid(picture, levels, frame.plane));
    Exact narrow({84, 96});
    EXPECT_ANY_THROW(ko_qv_build_multires_pyramid(noise<uint8_t>({84, 64}), 3, narrow.plane));
}

TEST(Pyramid, EverySizeHasLevels) {
    for (const ZelSize size : {ZelSize{1, 1}, {1, 9}, {15, 1}, {15, 9}}) {
        const Nv12Image grey = flat({size.width + 1, size.height + 1}, 100);
        const Pyramid pyramid({grey.luma->data, size.width, size.height, grey.luma->stride}, 6);
        EXPECT_EQ(pyramid.level(5).width, 1);
        EXPECT_EQ(*pyramid.level(5).data, 100);
    }
}
}
