#include "spare/border.h"

#include <gtest/gtest.h>

#include <climits>
#include <cmath>

#include "scenes/picture.h"

namespace {
constexpr ZelSize size{1920, 1080};
const auto black = [](int, int) { return 0; };

bool between(int value, int begin, int end) { return value >= begin && value < end; }

TEST(Border, SourcesHaveNoZerosNearTheirEdges) {
    const auto luma = picture_of<uint8_t>(size, black);
    ko_qv_preproc_frame_border(luma, 74, 42);
    EXPECT_EQ(luma, picture_of<uint8_t>(
                        size, [](int x, int y) { return !(between(x, 192, 1728) && between(y, 64, 992)); }));
}

TEST(Border, MasksMarkEdgesAndWhatCameFromBeyond) {
    const auto warped = picture_of<uint8_t>(size, [](int x, int y) { return (x + y) % 2; });
    const Image<uint8_t> mask(size);
    EXPECT_ANY_THROW(ko_qv_border_create_mask(warped, mask, INT_MAX, 42));
    ko_qv_border_create_mask(warped, mask, 74, 42);
    EXPECT_EQ(mask, picture_of<uint8_t>(size, [](int x, int y) {
                  const bool edge = !between(x, 2, 1918) || !between(y, 2, 1078);
                  const bool band = !between(x, 128, 1792) || !between(y, 64, 992);
                  return edge || (band && (x + y) % 2 == 0) ? 255 : 0;
              }));
}

// Where the mask marks the outermost two samples, the source fades out over the next eight.
TEST(Border, TheSourceShowsWithASoftTransition) {
    constexpr ZelSize small{256, 96};
    const auto mask = picture_of<uint8_t>(
        small, [](int x, int y) { return between(x, 2, 254) && between(y, 2, 94) ? 0 : 255; });
    const Picture warped(Layout::yuv420, small), source(Layout::yuv420, small);
    for (int i = 0; i < 3; ++i)
        for (int y = 0; y < warped->planes[i].height; ++y) {
            std::fill_n(warped->planes[i].row(y), warped->planes[i].width, 0);
            std::fill_n(source->planes[i].row(y), source->planes[i].width, 255);
        }
    ko_qv_border_process(warped, source, mask, {16, 16, 16, 16}, 8);
    const int marks[] = {255, 255, 255, 255, 255, 255, 218, 164, 109, 54, 0, 0};
    for (int i = 0; i < 12; ++i) {
        EXPECT_EQ(mask->row(i)[128], marks[i]) << i;
        EXPECT_EQ(mask->row(95 - i)[128], marks[i]) << i;
        EXPECT_EQ(mask->row(48)[i], marks[i]) << i;
        EXPECT_EQ(mask->row(48)[255 - i], marks[i]) << i;
        const int shown = int(std::nearbyint(255 * marks[i] / 256.0));
        EXPECT_EQ(warped->planes[0].row(i)[128], shown) << i;
        if (i % 2 == 0) EXPECT_EQ(warped->planes[1].row(i / 2)[64], shown) << i;
    }
    EXPECT_EQ(warped->planes[0].row(48)[128], 0);
    EXPECT_ANY_THROW(ko_qv_border_process(warped, source, mask, {16, INT_MIN, 16, 16}, 8));
    for (const int radius : {3, 1024})
        EXPECT_ANY_THROW(ko_qv_border_process(warped, source, mask, {16, 16, 16, 16}, radius)) << radius;
}
}
