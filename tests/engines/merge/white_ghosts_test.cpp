#include "engines/merge/white_ghosts.h"

#include <gtest/gtest.h>

#include "scenes/picture.h"

// The frame saw something dark before a white wall. Its ghost was replaced by a matched, greyer white.
TEST(WhiteGhosts, TheReferenceShowsWhereTheyWere) {
    constexpr ZelSize size{400, 300};
    const auto disc = [](int x, int y) { return std::hypot(x - 200, y - 150) < 60; };
    const auto frame = picture_of<uint8_t>(size, [&](int x, int y) { return disc(x, y) ? 40 : 120; });
    const auto ghosts = picture_of<uint8_t>(size, [&](int x, int y) { return disc(x, y) ? 255 : 0; });
    const Picture reference(Layout::yuv420, size), deghosted(Layout::yuv420, size);
    for (int i = 0; i < 3; ++i)
        for (int y = 0; y < reference->planes[i].height; ++y) {
            std::fill_n(reference->planes[i].row(y), reference->planes[i].width, 255);
            std::fill_n(deghosted->planes[i].row(y), reference->planes[i].width, 120);
        }
    const Image<uint8_t> matched = picture_of<uint8_t>(size, [](int, int) { return 120; });
    blend_white_ghosts(reference, {frame, matched, ghosts, 110}, deghosted);
    for (int i = 0; i < 3; ++i) {
        const Plane<uint8_t> plane = deghosted->planes[i];
        EXPECT_NEAR(plane.row(plane.height / 2)[plane.width / 2], 255, 3) << i;
        EXPECT_NEAR(plane.row(plane.height / 2)[5], 120, 1) << i;
    }
}
