#include "spare/white_ghosts.h"

#include <gtest/gtest.h>

#include <cmath>

#include "scenes/picture.h"

// The frame saw something dark before a bright, striped wall. Where its ghost was, the wall has lost its
// stripes.
TEST(WhiteGhosts, TheReferenceShowsWhereTheyWere) {
    constexpr ZelSize size{400, 300};
    const auto disc = [](int x, int y) { return std::hypot(x - 200, y - 150) < 60; };
    const auto frame = picture_of<uint8_t>(size, [&](int x, int y) { return disc(x, y) ? 40 : 120; });
    const auto ghosts = picture_of<uint8_t>(size, [&](int x, int y) { return disc(x, y) ? 255 : 0; });
    const auto matched = picture_of<uint8_t>(size, [](int, int) { return 120; });
    const auto stripe = [](int x) { return x / 4 % 2 ? 150 : 90; };
    const Picture reference(Layout::yuv420, size), deghosted(Layout::yuv420, size);
    for (int i = 0; i < 3; ++i)
        for (int y = 0; y < reference->planes[i].height; ++y)
            for (int x = 0; x < reference->planes[i].width; ++x) {
                reference->planes[i].row(y)[x] = stripe(x);
                deghosted->planes[i].row(y)[x] = 120;
            }
    blend_white_ghosts(reference, {frame, matched, ghosts, 110}, deghosted);
    for (int i = 0; i < 3; ++i) {
        const Plane<uint8_t> plane = deghosted->planes[i];
        const uint8_t* const row = plane.row(plane.height / 2);
        for (int x = 0; x < 8; ++x) {
            EXPECT_NEAR(row[plane.width / 2 + x], stripe(plane.width / 2 + x), 3) << i;
            EXPECT_NEAR(row[x], 120, 1) << i;
        }
    }
}
