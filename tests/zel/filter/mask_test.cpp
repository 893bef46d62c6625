#include <cmath>

#include "tests/support/every_level.h"
#include "tests/zel/filter/surrounded.h"
#include "zel/core/mxcsr.h"
#include "zel/filter/operations.h"
#include "zel/filter/window.h"

namespace {
// No byte too large, and at an odd address
class BoxBuffer {
  public:
    BoxBuffer(ZelSize roi, ZelSize mask) {
        int size = 0;
        EXPECT_EQ(zelImgFilterBoxBorderGetBufferSize(roi, mask, 1, 1, &size), 0);
        bytes_.resize(size + 1);
    }
    uint8_t* data() { return bytes_.data() + 1; }

  private:
    std::vector<uint8_t> bytes_;
};

template <class Sample> Sample mean(int64_t sum, int area, bool in_place) {
    const float share = 1 / float(area), mean = float(sum) * share;
    if (zelDispatchLevel == zelCpuLevelPortable) return Sample(sum * double{share} + (sum < 0 ? -0.5 : 0.5));
    if (sizeof(Sample) == 1 && zelDispatchLevel >= zelCpuLevelSse41 && !in_place)
        return Sample(std::nearbyint(mean));
    return Sample(mean + (sum < 0 ? -0.5f : 0.5f));
}

template <class Sample, class Filter> void expect_means(const Filter& filter) {
    Noise random;
    const int types[] = {zelBorderConstant, zelBorderReplicate, zelBorderInMemory};
    for (int round = 0; round < 600; ++round) {
        const ZelSize roi{between(1, 80, random), between(1, 12, random)},
            mask{between(1, 14, random), between(1, 14, random)};
        const bool in_place = round % 2;
        const int type = types[round / 2 % 3], flags = between(0, 15, random) << 4;
        const ZelPoint anchor{(mask.width - 1) / 2, (mask.height - 1) / 2};
        const auto in_memory = [&](int side, int samples) {
            return type == zelBorderInMemory || flags & side ? samples : 0;
        };
        const typename Surrounded<Sample>::Margins margins{
            in_memory(zelBorderInMemoryLeft, anchor.x), in_memory(zelBorderInMemoryTop, anchor.y),
            in_memory(zelBorderInMemoryRight, mask.width - 1 - anchor.x),
            in_memory(zelBorderInMemoryBottom, mask.height - 1 - anchor.y)};
        Surrounded<Sample> src(roi, margins, random), dst(src);
        const Sample value = random.sample<Sample>();
        BoxBuffer buffer(roi, mask);
        ASSERT_EQ(filter(in_place ? dst.region() : src.region(), src.step(), dst.region(), dst.step(), roi,
                         mask, 0x300 | flags | type, &value, buffer.data()),
                  0);
        ASSERT_TRUE(upper_halves_are_clean());
        Surrounded<Sample> expected(src);
        for (int y = 0; y < roi.height; ++y)
            for (int x = 0; x < roi.width; ++x) {
                int64_t sum = 0;
                for (int i = 0; i < mask.height; ++i)
                    for (int j = 0; j < mask.width; ++j) {
                        const int u = x + j - anchor.x, v = y + i - anchor.y;
                        const int column = std::clamp(u, -margins.left, roi.width - 1 + margins.right),
                                  row = std::clamp(v, -margins.top, roi.height - 1 + margins.bottom);
                        const bool outside = column != u || row != v;
                        sum += outside && type == zelBorderConstant ? value : src.at(column, row);
                    }
                expected.at(x, y) = mean<Sample>(sum, mask.width * mask.height, in_place);
            }
        ASSERT_EQ(dst.samples(), expected.samples())
            << roi.width << " x " << roi.height << ", mask " << mask.width << " x " << mask.height
            << ", border " << type << " and " << flags << (in_place ? ", in place" : "");
    }
}

TEST_P(EveryLevel, BoxMeansFollowTheDefinition) {
    expect_means<uint8_t>(zelImgFilterBoxBorder_8u_c1);
    expect_means<uint16_t>(zelImgFilterBoxBorder_16u_c1);
    expect_means<int16_t>(zelImgFilterBoxBorder_16s_c1);
}

TEST_P(EveryLevel, BoxRoundingFollowsTheLevel) {
    const struct {
        ZelSize mask;
        uint8_t sum;
        int in_double, half_away, to_even;
    } cases[] = {
        {{2, 2}, 2, 1, 1, 0}, {{5, 10}, 25, 0, 1, 0}, {{10, 10}, 150, 1, 2, 2}, {{3, 3}, 40, 4, 4, 4}};
    for (const auto& c : cases)
        for (bool in_place : {false, true}) {
            uint8_t window[100] = {c.sum}, apart;
            uint8_t* const centre = window + (c.mask.height - 1) / 2 * c.mask.width + (c.mask.width - 1) / 2;
            uint8_t& mean = in_place ? *centre : apart;
            BoxBuffer buffer({1, 1}, c.mask);
            const uint32_t before = zelSetMxcsrRounding(zelMxcsrTowardZero);   // the caller's plays no part
            EXPECT_EQ(zelImgFilterBoxBorder_8u_c1(centre, c.mask.width, &mean, 1, {1, 1}, c.mask,
                                                  zelBorderInMemory, nullptr, buffer.data()),
                      0);
            zelSetMxcsr(before);
            EXPECT_EQ(mean, GetParam() == zelCpuLevelPortable             ? c.in_double
                            : GetParam() >= zelCpuLevelSse41 && !in_place ? c.to_even
                                                                          : c.half_away)
                << "sum " << +c.sum << (in_place ? ", in place" : "");
        }
}

// Sums that neither single precision nor 32 bits hold
TEST_P(EveryLevel, LargeBoxMeansAreExact) {
    for (const ZelSize mask : {ZelSize{40000, 1}, {1, 40000}, {300, 300}}) {
        const std::vector<uint16_t> src(40, 65000);
        std::vector<uint16_t> dst(40);
        BoxBuffer buffer({40, 1}, mask);
        ASSERT_EQ(zelImgFilterBoxBorder_16u_c1(src.data(), 80, dst.data(), 80, {40, 1}, mask,
                                               zelBorderReplicate, nullptr, buffer.data()),
                  0);
        EXPECT_EQ(dst, src) << mask.width << " x " << mask.height;
    }
    std::vector<int16_t> src, dst(3);
    for (int y = 0; y < 300; ++y)
        src.insert(src.end(), {int16_t(y ? 32767 : 32766), int16_t(-32768), int16_t(100 + y % 2)});
    BoxBuffer buffer({3, 1}, {1, 300});
    ASSERT_EQ(zelImgFilterBoxBorder_16s_c1(&src[3 * 149], 6, dst.data(), 6, {3, 1}, {1, 300},
                                           zelBorderInMemory, nullptr, buffer.data()),
              0);
    EXPECT_EQ(dst, (std::vector<int16_t>{32767, -32768, 101}));
}

TEST_P(EveryLevel, BoxMeansRefuseInOrder) {
    uint8_t p[64]{}, dst[9]{7};
    const struct {
        uint8_t* src;
        int step, width, mask;
        uint32_t border;
        const uint8_t* value;
        int status;
    } cases[] = {
        {nullptr, 0, 0, 0, 2, p, -8},  {p, 0, 0, 0, 2, p, -14},      {p, 3, 0, 0, 2, p, -6},
        {p, 3, 3, 0, 0, nullptr, -33}, {p, 3, 3, 3, 0, nullptr, -8}, {p, 3, 3, 1, 2, p, -225},
        {p, 3, 3, 1, 0x72, p, -225},
    };
    BoxBuffer buffer({3, 1}, {3, 1});
    for (const auto& c : cases)
        EXPECT_EQ(zelImgFilterBoxBorder_8u_c1(c.src, c.step, dst, 3, {c.width, 1}, {c.mask, 1}, c.border,
                                              c.value, buffer.data()),
                  c.status);
    EXPECT_EQ(dst[0], 7);
    EXPECT_EQ(zelImgFilterBoxBorder_8u_c1(p, 3, dst, 3, {3, 1}, {3, 1}, 0x10, nullptr, buffer.data()), 0);
    EXPECT_EQ(zelImgFilterBoxBorder_8u_c1(p + 9, 9, dst, 3, {3, 1}, {3, 1}, 0xF5, nullptr, buffer.data()), 0);
}

TEST(FilterBoxBuffer, HasTheDocumentedSize) {
    const struct {
        ZelSize roi, mask;
        int type, channels, status, size;
    } cases[] = {
        {{1, 1}, {1, 1}, 1, 1, 0, 20},         {{8, 8}, {5, 5}, 5, 1, 0, 1796},
        {{6, 4}, {4, 2}, 7, 3, 0, 1752},       {{10, 8}, {3, 3}, 13, 1, 0, 1072},
        {{0, 5}, {0, 0}, 2, 2, -6, 7},         {{5, 5}, {0, 1}, 2, 2, -33, 7},
        {{5, 5}, {1, 1}, 2, 2, -12, 7},        {{5, 5}, {1, 1}, 1, 2, -53, 7},
        {{40000, 20000}, {3, 3}, 1, 1, -6, 7}, {{INT32_MAX, INT32_MAX}, {INT32_MAX, INT32_MAX}, 1, 4, -6, 7},
    };
    for (const auto& c : cases) {
        int size = 7;
        EXPECT_EQ(zelImgFilterBoxBorderGetBufferSize(c.roi, c.mask, c.type, c.channels, &size), c.status);
        EXPECT_EQ(size, c.size);
    }
    EXPECT_EQ(zelImgFilterBoxBorderGetBufferSize({0, 0}, {0, 0}, 0, 0, nullptr), zelStsNullPtrErr);
}

template <class Sample, class Filter> void expect_minima(const Filter& filter) {
    Noise random;
    for (int round = 0; round < 400; ++round) {
        const ZelSize roi{between(1, 80, random), between(1, 12, random)},
            mask{between(1, 14, random), between(1, 14, random)};
        const ZelPoint anchor{between(0, mask.width - 1, random), between(0, mask.height - 1, random)};
        const bool in_place = round % 2;
        Surrounded<Sample> src(
            roi, {anchor.x, anchor.y, mask.width - 1 - anchor.x, mask.height - 1 - anchor.y}, random);
        Surrounded<Sample> dst(src), expected(src);
        ASSERT_EQ(filter(in_place ? dst.region() : src.region(), src.step(), dst.region(), dst.step(), roi,
                         mask, anchor),
                  0);
        ASSERT_TRUE(upper_halves_are_clean());
        for (int y = 0; y < roi.height; ++y)
            for (int x = 0; x < roi.width; ++x) {
                Sample least = src.at(x, y);
                for (int i = 0; i < mask.height; ++i)
                    for (int j = 0; j < mask.width; ++j)
                        least = std::min(least, src.at(x + j - anchor.x, y + i - anchor.y));
                expected.at(x, y) = least;
            }
        ASSERT_EQ(dst.samples(), expected.samples())
            << roi.width << " x " << roi.height << ", mask " << mask.width << " x " << mask.height
            << (in_place ? ", in place" : "");
    }
}

TEST_P(EveryLevel, MinimaFollowTheDefinition) {
    expect_minima<uint8_t>(zelImgFilterMin_8u_c1);
    expect_minima<uint16_t>(zelImgFilterMin_16u_c1);
    expect_minima<int16_t>(zelImgFilterMin_16s_c1);

    const float src[] = {NAN, 3, 1, NAN, NAN, -2, INFINITY, NAN, 7, -INFINITY, 5};
    float dst[10];
    EXPECT_EQ(zelImgFilterMin_32f_c1(src, 44, dst, 40, {10, 1}, {2, 1}, {0, 0}), 0);
    const std::vector<float> found(dst, dst + 10);
    EXPECT_TRUE(std::isnan(found[3]));
    EXPECT_EQ(std::vector(found.begin(), found.begin() + 3), std::vector<float>({3, 1, 1}));
    EXPECT_EQ(std::vector(found.begin() + 4, found.end()),
              std::vector<float>({-2, -2, INFINITY, 7, -INFINITY, -INFINITY}));
}

// Each channel is filtered as if it were alone.
template <class Sample, class Filter> void expect_minima_of_channels(const Filter& filter) {
    Noise random;
    for (const auto& [channels, keep_fourth] : {std::pair{3, false}, {4, false}, {4, true}})
        for (int round = 0; round < 20; ++round) {
            const ZelSize roi{between(1, 9, random), between(1, 5, random)},
                mask{between(1, 5, random), between(1, 5, random)};
            const ZelPoint anchor{between(0, mask.width - 1, random), between(0, mask.height - 1, random)};
            const int right = mask.width - 1 - anchor.x, bottom = mask.height - 1 - anchor.y,
                      row = roi.width * channels;
            Surrounded<Sample> src({row, roi.height},
                                   {anchor.x * channels, anchor.y, right * channels, bottom}, random);
            std::vector<Sample> dst(row * roi.height, 7), expected(dst), alone(roi.width * roi.height);
            zel::minimum_pixels<Sample>(
                {src.region(), src.step(), dst.data(), row * int{sizeof(Sample)}, roi}, mask, anchor,
                channels, keep_fourth);
            for (int c = 0; c < channels - keep_fourth; ++c) {
                Surrounded<Sample> channel(roi, {anchor.x, anchor.y, right, bottom}, random);
                for (int y = -anchor.y; y < roi.height + bottom; ++y)
                    for (int x = -anchor.x; x < roi.width + right; ++x)
                        channel.at(x, y) = src.at(x * channels + c, y);
                ASSERT_EQ(filter(channel.region(), channel.step(), alone.data(),
                                 roi.width * int{sizeof(Sample)}, roi, mask, anchor),
                          0);
                for (size_t i = 0; i < alone.size(); ++i) expected[i * channels + c] = alone[i];
            }
            ASSERT_EQ(dst, expected) << channels << " channels, mask " << mask.width << " x " << mask.height;
        }
}

TEST(PlainWindow, HasTheMinimaOfEachChannel) {
    expect_minima_of_channels<uint8_t>(zelImgFilterMin_8u_c1);
    expect_minima_of_channels<uint16_t>(zelImgFilterMin_16u_c1);
    expect_minima_of_channels<int16_t>(zelImgFilterMin_16s_c1);
    expect_minima_of_channels<float>(zelImgFilterMin_32f_c1);
}

TEST_P(EveryLevel, MinimaRefuseInOrder) {
    uint16_t p[4]{}, dst = 7;
    const struct {
        uint16_t* src;
        int width, step, mask, anchor, status;
    } cases[] = {{nullptr, 0, 0, 0, 0, -8}, {p, 0, 0, 0, 0, -6},  {p, 1, 0, 0, 0, -14},
                 {p, 1, 2, 0, 0, -33},      {p, 1, 2, 3, 3, -34}, {p, 1, 2, 3, -1, -34}};
    for (const auto& c : cases)
        EXPECT_EQ(zelImgFilterMin_16u_c1(c.src, c.step, &dst, 2, {c.width, 1}, {c.mask, 1}, {c.anchor, 0}),
                  c.status);
    EXPECT_EQ(dst, 7);
}
}
