#include "spare/warp_gdc.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "core/error.h"
#include "scenes/picture.h"
#include "tests/support/same_samples.h"

namespace {
constexpr int left = 32, top = 40, width = 64, height = 32;

// One block, and by how much its corners lie elsewhere than at `left` and `top` and a block further
struct Shifts {
    zel::Point above_left{0, 0}, above_right{0, 0}, below_left{0, 0}, below_right{0, 0};
};
struct Block {
    Block(const Shifts& shifts, int fraction_bits) {
        const zel::Point by[] = {shifts.above_left, shifts.above_right, shifts.below_left,
                                 shifts.below_right};
        for (int i = 0; i < 4; ++i) {
            const int at = i / 2 * grid.row_length + i % 2;
            grid.x_coords[at] = std::lround(std::ldexp(left + i % 2 * width + by[i].x, fraction_bits));
            grid.y_coords[at] = std::lround(std::ldexp(top + i / 2 * height + by[i].y, fraction_bits));
        }
    }
    const ko_qv_context context{};
    ko_qv_warp_descr grid{&context, {2 * width, 2 * height}};
    const Image<uint8_t> dst{{width, height}};
};

const Image<uint8_t>& source() {
    static std::mt19937 random(1);
    static const Image<uint8_t> samples = picture_of<uint8_t>({2200, 100}, [](int, int) { return random(); });
    return samples;
}

TEST(BlockWarp, SamplesComeFromAroundTheirPlace) {
    int32_t halves[4][1024]{}, second[4][1024]{};
    for (int sample = 0; sample < 256; ++sample) halves[sample % 4][sample / 4] = sample / 2;
    std::fill_n(second[2], 1024, 4096);   // of four taps
    using Samples = const uint8_t*;
    const struct {
        GdcSettings settings;
        int (*expected)(Samples row, Samples next);
    } cases[] = {{{}, [](Samples row, Samples) { return (row[0] + row[1]) / 2; }},
                 {{GdcInterpolation::nearest}, [](Samples row, Samples) { return int{row[0]}; }},
                 {{GdcInterpolation::nearest_mapped, false, 0, halves},
                  [](Samples row, Samples) { return row[0] / 2; }},
                 {{GdcInterpolation::four_taps, false, 0, second},
                  [](Samples, Samples next) { return int{next[1]}; }}};
    const Shifts half_right{{0.5, 0}, {0.5, 0}, {0.5, 0}, {0.5, 0}};
    for (const auto& [settings, expected] : cases) {
        const Image<uint8_t> result =
            picture_of<uint8_t>({width, height}, [expected = expected](int x, int y) {
                return expected(source()->row(top + y) + left + x, source()->row(top + y + 1) + left + x);
            });
        const Block fine(half_right, 10), coarse(half_right, 4);
        warp_plane_gdc_v2(source(), fine.grid, 0, fine.dst, settings);
        EXPECT_TRUE(same_samples(fine.dst, result)) << static_cast<int>(settings.interpolation);
        if (settings.interpolation != GdcInterpolation::bilinear) continue;
        warp_plane_gdc_v1(source(), coarse.grid, 0, coarse.dst);
        EXPECT_TRUE(same_samples(coarse.dst, result));
    }
}

TEST(BlockWarp, WhatTheUnitCannotDoIsRefused) {
    const auto nearest = GdcInterpolation::nearest, bilinear = GdcInterpolation::bilinear;
    const auto wider = [](double by) { return Shifts{{}, {by, 0}, {}, {by, 0}}; };
    const auto slanted = [](double by) { return Shifts{{}, {0, by}, {}, {0, by}}; };
    const Shifts trapezoid{{}, {}, {5, 0}, {-5, 0}}, small{{}, {-4, 0}, {0, -2}, {-4, -2}},
        upside_down{{}, {}, {0, -33}, {0, -33}}, beyond{{-33, 0}, {-33, 0}, {-33, 0}, {-33, 0}};
    const struct {
        const char* name;
        Shifts shifts;
        GdcSettings settings;
        bool accepted;
    } cases[] = {{"a square block", {}, {bilinear, false, 3}, true},
                 {"as wide as the buffer", wider(1983), {nearest}, true},
                 {"wider than the buffer", wider(1984), {nearest}, false},
                 {"2 samples a column", wider(64), {bilinear, false, 1}, true},
                 {"more than 2 samples a column", wider(64.1), {bilinear, false, 1}, false},
                 {"a line that needs 16 rows", slanted(15), {}, true},
                 {"a line that needs 17 rows", slanted(16), {}, false},
                 {"low columns that lean by 63", {{}, {}, {63, -18}, {63, -18}}, {bilinear, true}, true},
                 {"low columns that lean by 64", {{}, {}, {64, -18}, {64, -18}}, {bilinear, true}, false},
                 {"edges that lean apart", trapezoid, {}, true},
                 {"edges that lean apart, two lines at once", trapezoid, {bilinear, false, 2}, false},
                 {"columns as high as the buffer", small, {bilinear, true}, true},
                 {"columns higher than the buffer", {}, {bilinear, true}, false},
                 {"a mirrored block", wider(-90), {}, false},
                 {"a block upside down", upside_down, {bilinear, true}, false},
                 {"a slanted block upside down", {{}, {0, 1}, {0, -42}, {0, -41}}, {}, false},
                 {"a column beyond the source", beyond, {}, false}};
    for (const auto& [name, shifts, settings, accepted] : cases) {
        const Block block(shifts, 10);
        if (accepted)
            EXPECT_NO_THROW(warp_plane_gdc_v2(source(), block.grid, 0, block.dst, settings)) << name;
        else
            EXPECT_THROW(warp_plane_gdc_v2(source(), block.grid, 0, block.dst, settings), Error) << name;
    }
}
}
