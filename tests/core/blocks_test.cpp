#include "core/blocks.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "core/colour.h"
#include "scenes/picture.h"
#include "spare/colour.h"
#include "tests/support/noise.h"
#include "tests/support/same_samples.h"

namespace {
int clamped(double value) { return std::clamp(int(std::nearbyint(value)), 0, 255); }

TEST(Blocks, ColoursAreThoseOfTheirChroma) {
    YuvBlocks yuv;
    int differing = 0;
    for (int v = 0; v < 256; ++v)
        for (int y = 0; y < 256; ++y)
            for (int first = 0; first < 256; first += samples_at_once) {
                for (int i = 0; i < samples_at_once; ++i) {
                    for (auto& pixel : yuv.y) pixel[i] = y;
                    yuv.u[i] = first + i, yuv.v[i] = v;
                }
                uint8_t rgb[3][4][samples_at_once];
                to_rgb(&yuv, single_precision, rgb);
                for (int i = 0; i < samples_at_once; ++i) {
                    const double u = first + i - 128;
                    const int expected[] = {clamped(y + 1.402 * (v - 128)),
                                            clamped(y - 0.344136 * u - 0.714136 * (v - 128)),
                                            clamped(y + 1.772 * u)};
                    for (int c = 0; c < 3; ++c) {
                        const int difference = std::abs(rgb[c][3][i] - expected[c]);
                        ASSERT_LE(difference, 1);
                        differing += difference;
                    }
                }
            }
    EXPECT_LT(differing, 256 * 256 * 256 / 1000);   // where a half is rounded the other way
}

TEST(Blocks, GreyAndPrimariesReturn) {
    uint8_t rgb[3][4][samples_at_once];
    for (int i = 0; i < samples_at_once; ++i)
        for (int pixel = 0; pixel < 4; ++pixel)
            for (int c = 0; c < 3; ++c) rgb[c][pixel][i] = i < 60 ? 4 * i : i == 60 + c ? 255 : 0;
    for (const auto arithmetic : {single_precision, whole_numbers}) {
        YuvBlocks yuv;
        to_yuv(rgb, arithmetic, &yuv);
        for (int i = 0; i < 60; ++i) {
            ASSERT_EQ(yuv.y[2][i], 4 * i);
            ASSERT_EQ(yuv.u[i], 128);
            ASSERT_EQ(yuv.v[i], 128);
        }
        const int expected[3][3] = {{76, 85, 255}, {150, 44, 21}, {29, 255, 107}};
        for (int c = 0; c < 3; ++c) {
            EXPECT_EQ(yuv.y[0][60 + c], expected[c][0]);
            EXPECT_EQ(yuv.u[60 + c], expected[c][1]);
            EXPECT_EQ(yuv.v[60 + c], expected[c][2]);
        }
    }
}

TEST(Blocks, WholeNumbersAreThoseOfPlanes) {
    constexpr ZelSize size{2 * samples_at_once, 2};
    const Nv12Image picture(size), returned(size);
    const Picture rgb(Layout::rgb, size);
    std::mt19937 random(1);
    for (int round = 0; round < 500; ++round) {
        for (int x = 0; x < size.width; ++x)
            for (uint8_t* const row : {picture.luma->row(0), picture.luma->row(1), picture.chroma->row(0)})
                row[x] = random();
        ko_qv_yuv420_to_rgb(picture, rgb);
        ko_qv_convert_planes(rgb, returned);
        uint8_t colours[3][4][samples_at_once];
        YuvBlocks yuv;
        load_rgb(const_nv12(picture), whole_numbers, 0, 0, colours);
        to_yuv(colours, whole_numbers, &yuv);
        for (int i = 0; i < samples_at_once; ++i) {
            for (int pixel = 0; pixel < 4; ++pixel) {
                const int x = 2 * i + pixel % 2, y = pixel / 2;
                for (int c = 0; c < 3; ++c) ASSERT_EQ(colours[c][pixel][i], rgb->planes[c].row(y)[x]);
                ASSERT_EQ(yuv.y[pixel][i], returned.luma->row(y)[x]);
            }
            ASSERT_EQ(yuv.u[i], returned.chroma->row(0)[2 * i]);
            ASSERT_EQ(yuv.v[i], returned.chroma->row(0)[2 * i + 1]);
        }
    }
}

TEST(Blocks, PicturesOfAnySizeAreReadAndWritten) {
    for (const ZelSize size : {ZelSize{2, 2}, {3, 3}, {126, 4}, {128, 2}, {129, 5}, {131, 6}, {257, 3}}) {
        Nv12Image from(size), to = flat(size, 7);
        int sample = 0;
        for (const Plane<uint8_t> plane : {Plane<uint8_t>(from.luma), Plane<uint8_t>(from.chroma)})
            for (int y = 0; y < plane.height; ++y)
                for (int x = 0; x < plane.width; ++x) plane.row(y)[x] = static_cast<uint8_t>(++sample * 37);
        const ZelSize blocks = size_in_blocks(from);
        for_samples(blocks, [&](int first, int row) {
            YuvBlocks copied;
            load_blocks(const_nv12(from), first, row, &copied);
            store_blocks(&copied, mutable_nv12(to), first, row);
        });
        EXPECT_TRUE(same_samples(from, to)) << size.width;
        YuvBlocks last;
        load_blocks(const_nv12(from), 0, blocks.height - 1, &last);
        const int end = min(blocks.width, samples_at_once) - 1;
        EXPECT_EQ(last.y[3][end],
                  from.luma->row(size.height - 1)[std::min(2 * end + 1, size.width - 1)]);   // repeated
    }
}
}
