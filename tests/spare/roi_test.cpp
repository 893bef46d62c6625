#include "spare/roi.h"

#include <gtest/gtest.h>

#include "tests/support/noise.h"

namespace {
TEST(Roi, CopiesShowThePlaneWithItsEdgesRepeated) {
    constexpr int border = 8;
    const Image<uint16_t> plane = noise<uint16_t>({130, 67});
    for (const ZelRect& part : {ZelRect{0, 0, 64, 64}, {64, 0, 64, 64}, {128, 64, 2, 3}}) {
        const auto copy = ko_qv_get_roi<uint16_t>(*plane.operator->(), widened(part, border));
        const auto narrow =
            ko_qv_get_roi<uint8_t>(*plane.operator->(), widened(part, border), {zelBorderConstant, 7});
        for (int y = 0; y < copy->height; ++y)
            for (int x = 0; x < copy->width; ++x) {
                const int px = part.x + x - border, py = part.y + y - border;
                const int cx = std::clamp(px, 0, 129), cy = std::clamp(py, 0, 66);
                ASSERT_EQ(copy->row(y)[x], plane->row(cy)[cx]);
                ASSERT_EQ(narrow->row(y)[x],
                          cx != px || cy != py ? 7 : std::min<int>(plane->row(cy)[cx], 255));
            }
    }
}
}
