#include "spare/warp_borders.h"

#include <gtest/gtest.h>

TEST(WarpBorders, GrowWithTheMotion) {
    const struct {
        const char* name;
        Motion motion;
        int top, bottom;
    } cases[] = {{"none", no_motion, 10, 10},
                 {"5 rows up", {{1, 0, 0, 0, 1, -5, 0, 0, 1}}, 16, 10},
                 {"nearly 6 rows down", {{1, 0, 0, 0, 1, 5.98, 0, 0, 1}}, 10, 16},
                 {"20.5 rows down", {{1, 0, 0, 0, 1, 20.5, 0, 0, 1}}, 10, 32},
                 {"higher", {{1, 0, 0, 0, 1.05, -80, 0, 0, 1}}, 92, 84}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const WarpBorders borders = warp_borders({4096, 3072}, c.motion);
        EXPECT_EQ(borders.top_border, c.top);
        EXPECT_EQ(borders.bottom_border, c.bottom);
        EXPECT_EQ(borders.left_border, 10);
        EXPECT_EQ(borders.right_border, 10);
    }
}
