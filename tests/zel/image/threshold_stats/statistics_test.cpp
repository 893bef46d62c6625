#include "zel/image/threshold_stats/statistics.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace {
TEST(Statistics, LargeWhitePicturesAreSummedExactly) {
    const std::vector<uint8_t> row(3 * 4200, 255);
    for (int channel = 0; channel < 3; ++channel) {
        const ZelMoments moments = zelImgMoments<uint8_t>({row.data(), 0, {4200, 4200}, 3, channel});
        EXPECT_EQ(moments.count, 17640000);
        EXPECT_EQ(moments.sum, 4498200000.0);
        EXPECT_EQ(moments.squares, 255 * 4498200000.0);
    }
}

TEST(Statistics, MasksAndMeansSelectAndCentre) {
    const uint8_t mask[2][3] = {{1, 0, 255}, {0, 0, 8}};
    const auto check = [&]<class Sample>(Sample masked) {
        // 3 x 2 pixels of two samples
        const Sample pixels[2][6] = {{1, -5, masked, 0, 7, 3}, {4, 9, 1, -8, -7, 2}};
        const ZelMoments moments =
            zelImgMoments<Sample>({pixels[0], sizeof pixels[0], {3, 2}, 2, 0, mask[0], sizeof mask[0]}, 1);
        EXPECT_EQ(moments.count, 3);
        EXPECT_EQ(moments.sum, 0 + 6 - 8);
        EXPECT_EQ(moments.squares, 36 + 64);
    };
    check(int8_t{2});
    check(int16_t{2});
    check(NAN);
}

TEST(Statistics, TheFirstOfEqualExtremesIsReported) {
    const int16_t pixels[3][4] = {{0, 5, -3, 5}, {9, -3, 9, 0}, {-3, 9, 1, 1}};
    const ZelExtremes<int16_t> all = zelImgExtremes<int16_t>({pixels[0], sizeof pixels[0], {4, 3}});
    EXPECT_EQ(all.min, -3);
    EXPECT_EQ(all.max, 9);
    EXPECT_EQ(all.min_at.x * 10 + all.min_at.y, 20);
    EXPECT_EQ(all.max_at.x * 10 + all.max_at.y, 1);
    const ZelExtremes<int16_t> odd = zelImgExtremes<int16_t>({pixels[0], sizeof pixels[0], {2, 3}, 2, 1});
    EXPECT_EQ(odd.min_at.x * 10 + odd.min_at.y, 1);
    EXPECT_EQ(odd.max_at.x * 10 + odd.max_at.y, 2);
}

TEST(Statistics, NoPixelHasNeutralExtremes) {
    const int16_t pixel = 5;
    const uint8_t mask = 0;
    for (const auto& nothing : {ZelChannel<int16_t>{&pixel, 0, {0, 1}}, {&pixel, 0, {1, 1}, 1, 0, &mask}}) {
        const ZelExtremes<int16_t> extremes = zelImgExtremes(nothing);
        EXPECT_EQ(extremes.min, 32767);
        EXPECT_EQ(extremes.max, -32768);
    }
}

TEST(Statistics, MeansAreRoundedOnce) {
    const int16_t row[] = {1, 0, 0};
    double mean;
    EXPECT_EQ(zelImgMean_16s_c1(row, 0, {3, 5}, &mean), 0);
    EXPECT_EQ(mean, 1 / 3.0);
}

TEST(Statistics, NamedOperationsGiveTheirNumberOrRefuse) {
    const uint8_t bytes[] = {0, 255}, others[] = {9, 250};
    const uint16_t words[] = {65535, 1}, lower[] = {3, 2};
    const int16_t numbers[] = {-3, 4};
    uint8_t max_8u;
    uint16_t max_16u;
    int16_t max_16s, min_16s;
    double sum_8u, sum_16u, mean_16s, mean, std_dev, norm_8u, norm_16u;
    const ZelSize pair{2, 1}, empty{0, 1};
    EXPECT_EQ(zelImgMax_8u_c1(bytes, 0, pair, &max_8u), 0);
    EXPECT_EQ(zelImgMax_16u_c1(words, 0, pair, &max_16u), 0);
    EXPECT_EQ(zelImgMax_16s_c1(numbers, 0, pair, &max_16s), 0);
    EXPECT_EQ(zelImgMin_16s_c1(numbers, 0, pair, &min_16s), 0);
    EXPECT_EQ(zelImgSum_8u_c1(bytes, 0, pair, &sum_8u), 0);
    EXPECT_EQ(zelImgSum_16u_c1(words, 0, pair, &sum_16u), 0);
    EXPECT_EQ(zelImgMean_16s_c1(numbers, 0, pair, &mean_16s), 0);
    EXPECT_EQ(zelImgMeanStdDev_8u_c1(bytes, 2, pair, &mean, nullptr), 0);
    EXPECT_EQ(zelImgMeanStdDev_8u_c1(bytes, 2, pair, nullptr, &std_dev), 0);
    EXPECT_EQ(zelImgNormDiffInf_8u_c1(bytes, 1, others, 1, pair, &norm_8u), 0);
    EXPECT_EQ(zelImgNormDiffInf_16u_c1(words, 1, lower, 1, pair, &norm_16u), 0);
    const double found[] = {double(max_8u), double(max_16u), double(max_16s), double(min_16s),
                            sum_8u,         sum_16u,         mean_16s,        mean,
                            std_dev,        norm_8u,         norm_16u};
    const double expected[] = {255, 65535, 4, -3, 255, 65536, 0.5, 127.5, 127.5, 9, 65532};
    for (size_t i = 0; i < std::size(expected); ++i) EXPECT_EQ(found[i], expected[i]) << "number " << i;

    EXPECT_EQ(zelImgMean_16s_c1(numbers, 0, empty, nullptr), zelStsNullPtrErr);
    EXPECT_EQ(zelImgSum_8u_c1(bytes, 0, empty, &sum_8u), zelStsSizeErr);
    EXPECT_EQ(zelImgMeanStdDev_8u_c1(bytes, -1, empty, &mean, nullptr), zelStsSizeErr);
    EXPECT_EQ(zelImgMeanStdDev_8u_c1(bytes, 1, pair, &mean, nullptr), zelStsStepErr);
    EXPECT_EQ(zelImgNormDiffInf_8u_c1(bytes, 0, others, 1, empty, &norm_8u), zelStsSizeErr);
    EXPECT_EQ(zelImgNormDiffInf_16u_c1(words, 0, lower, 1, empty, &norm_16u), zelStsStepErr);
}
}
