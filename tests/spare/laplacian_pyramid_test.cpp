#include "spare/laplacian_pyramid.h"

#include <gtest/gtest.h>

#include <random>

#include "engines/merge/luma_fusion.h"
#include "scenes/picture.h"
#include "tests/support/same_samples.h"

namespace {
constexpr ZelSize sizes[] = {{640, 480}, {1001, 751}, {333, 1003}, {130, 67}, {17, 9}};

Image<uint8_t> noisy(ZelSize size, int from, int range) {
    std::mt19937 random(size.width + from);
    return picture_of<uint8_t>(size, [&](int x, int y) {
        return std::min<int>(from + (x / 40 + y / 25) % 7 * 30 + random() % range, 255);
    });
}

TEST(LaplacianPyramid, GivesItsPictureBack) {
    for (const ZelSize size : sizes)
        for (const int taps : {3, 5}) {
            const PyramidShape shape{ko_qv_pyr_get_depth(size), taps};
            const Image<uint8_t> picture = noisy(size, 0, 256), again(size);
            const Image<int16_t> pyramid(packed_size(size, shape));
            ko_qv_build_laplacian_pyramid(picture, shape, pyramid);
            ko_qv_reconstruct_laplacian_pyramid(pyramid, shape, again);
            EXPECT_TRUE(same_samples(again, picture)) << size.width << ", " << taps;
        }
}

// Each level lies exactly over the one that it was made of, whichever of its samples that kept.
TEST(LaplacianPyramid, EvenSlopesHaveNoDetail) {
    for (const ZelSize size : {ZelSize{40, 30}, {41, 31}, {40, 31}})
        for (const int taps : {3, 5}) {
            const PyramidShape shape{2, taps};
            const Image<int16_t> pyramid(packed_size(size, shape));
            ko_qv_build_laplacian_pyramid(
                picture_of<uint8_t>(size, [](int x, int y) { return 20 + 2 * x + 4 * y; }), shape, pyramid);
            for (int y = 4; y < size.height - 4; ++y)
                for (int x = 4; x < size.width - 4; ++x)
                    ASSERT_EQ(pyramid->row(y)[x], 0) << size.width << ", " << taps << ": " << x << ", " << y;
        }
}

// Weighted sums of whole pyramids judge the fusion, which never holds them.
TEST(LaplacianPyramid, FusedLumaIsTheSumOfPyramids) {
    for (const ZelSize size : sizes)
        for (const int sharpness : {0, 100}) {
            const LumaBlendSettings settings = ko_qv_luma_blend_tuning(200, 100, 150, sharpness);
            const ExposureWeights weights(settings);
            const PyramidShape shape{ko_qv_pyr_get_depth(size), 5};
            const ZelSize packed = packed_size(size, shape);
            const Image<uint8_t> exposures[] = {noisy(size, 0, 40), noisy(size, 30, 60), noisy(size, 90, 90)};
            Image<uint8_t> levels[3];
            Image<int16_t> details[3];
            for (int i = 0; i < 3; ++i) {
                levels[i] = Image<uint8_t>(packed), details[i] = Image<int16_t>(packed);
                ko_qv_build_gaussian_pyramid(exposures[i], shape, levels[i]);
                ko_qv_build_laplacian_pyramid(exposures[i], shape, details[i]);
            }
            const float in_shade = 1.0f / (8191 - weights.middle[0]);
            const Image<int16_t> sums(packed);
            const Image<uint8_t> least(packed);
            for (int y = 0; y < packed.height; ++y)
                for (int x = 0; x < packed.width; ++x) {
                    const int dark = weights.dark[levels[0]->row(y)[x]],
                              middle = weights.middle[levels[1]->row(y)[x]], rest = 8191 - dark;
                    const double sum = 1.0 * details[0]->row(y)[x] * dark +
                                       details[1]->row(y)[x] * std::nearbyint(middle * rest / 8192.0) +
                                       1.0 * details[2]->row(y)[x] * (8191 - middle);
                    sums->row(y)[x] = std::nearbyint(sum / 8192);
                    least->row(y)[x] = (levels[1]->row(y)[x] * rest >> 13) * float(8191 - middle) * in_shade;
                }
            ko_qv_sharpening_apply(sums, size, shape, settings.sharpen_levels, settings.sharpness);
            const Image<uint8_t> expected(size), fused(size);
            const Plane<const uint8_t> limits = least;
            ko_qv_reconstruct_laplacian_pyramid(sums, shape, expected, &limits);
            ko_qv_luma_processing_host({exposures[0], exposures[1], exposures[2]}, weights,
                                       Arithmetic::whole_numbers, fused);
            EXPECT_TRUE(same_samples(fused, expected)) << size.width << ", " << sharpness;
        }
}
}
