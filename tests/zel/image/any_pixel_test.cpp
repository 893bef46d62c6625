#include "zel/image/any_pixel.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "tests/support/noise.h"

using namespace zel;

constexpr ZelPixel kinds[] = {{1}, {3}, {4}, {4, 3}};

// Two rows of 5 pixels with a gap between them; what isn't written must stay.
template <class S, class D = S, class Operation, class Formula>
void expect_samples(const Operation& operation, const Formula& formula) {
    constexpr ZelSize size{5, 2};
    for (const ZelPixel pixel : kinds) {
        const int row = size.width * pixel.channels + 1;
        std::vector<S> src(2 * row);
        Noise random;
        for (S& sample : src) sample = random.sample<S>();
        std::vector<D> dst(2 * row, 77);
        operation(pixel, Samples<const S>{src.data(), row * int{sizeof(S)}},
                  Samples<D>{dst.data(), row * int{sizeof(D)}}, size);
        for (int i = 0; i < 2 * row; ++i) {
            const int channel = i % row % pixel.channels;
            const bool written = i % row < row - 1 && channel < pixel.written;
            EXPECT_EQ(dst[i], written ? formula(src[i], channel) : 77) << i << " of " << pixel.channels;
        }
    }
}

TEST(AnyPixel, SampleBySample) {
    expect_samples<float, int8_t>(convert_pixels<float, int8_t>, [](float x, int) {
        return int8_t(std::clamp(std::nearbyint(x), -128.f, 127.f));
    });
    expect_samples<int8_t, float>(convert_pixels<int8_t, float>, [](int x, int) { return float(x); });
    expect_samples<int32_t, uint8_t>(
        [](auto... arguments) { scale_pixels<int32_t>(arguments..., INT32_MIN, INT32_MAX); },
        [](int x, int) { return uint8_t((x + 2147483648.) / 16843009 + 0.5); });

    std::vector<int16_t> tables(4 << 16);
    std::iota(tables.begin(), tables.end(), 0);
    for (int c = 0; c < 4; ++c) tables[(c << 16) + 5] = int16_t(c);
    expect_samples<int16_t>([&](auto... arguments) { look_up_pixels<int16_t>(arguments..., tables.data()); },
                            [&](int x, int c) { return tables[(c << 16) + x + 32768]; });

    const int counts[] = {3, 0, -1, -64};
    const auto shift = [&](auto... arguments) { shift_pixels(arguments..., counts); };
    const auto shifted = [&]<class T>(T x, int c) {
        const T results[] = {T(x * 8), x, T(x >> 1), T(x < 0 ? -1 : 0)};
        return results[c];
    };
    expect_samples<uint8_t>(shift, shifted);
    expect_samples<int8_t>(shift, shifted);
    expect_samples<uint16_t>(shift, shifted);
}

TEST(AnyPixel, CopiesPixelsAndChannels) {
    const uint16_t src[] = {1, 2, 3, 4, 5, 6, 7, 8, 9}, colour[] = {30, 31, 32};
    const uint8_t mask[] = {0, 128, 1};
    using Numbers = std::vector<uint16_t>;
    Numbers dst(9);
    copy_pixels<uint16_t>({3}, {src, 0}, 3, {dst.data(), 0}, {3, 1}, {mask, 0});
    EXPECT_EQ(dst, Numbers({0, 0, 0, 4, 5, 6, 7, 8, 9}));
    copy_pixels<uint16_t>({3}, {colour, 0}, 0, {dst.data(), 0}, {2, 1}, {mask, 0});
    EXPECT_EQ(dst, Numbers({0, 0, 0, 30, 31, 32, 7, 8, 9}));
    copy_channel<uint16_t>({src + 1, 0}, 3, {dst.data(), 0}, 1, {3, 1});
    EXPECT_EQ(dst, Numbers({2, 5, 8, 30, 31, 32, 7, 8, 9}));
    Numbers bordered(3 * 6);
    copy_const_border<uint16_t>({3}, {src, 0}, {bordered.data(), 18}, {3, 2}, {1, 1, 1, 1}, colour);
    EXPECT_EQ(bordered, Numbers({30, 31, 32, 30, 31, 32, 30, 31, 32, 30, 31, 32, 1, 2, 3, 30, 31, 32}));
}

TEST(AnyPixel, FindsTheFirstPixelWithAValue) {
    const uint8_t row[] = {5, 7, 0, 6, 5, 7, 6, 5, 0, 5, 7, 7};
    const struct {
        int channel, channels, value, found;
    } cases[] = {{0, 3, 5, 0}, {0, 3, 6, 1}, {1, 3, 5, 1}, {2, 3, 7, 1},
                 {2, 3, 5, 4}, {0, 4, 0, 2}, {3, 4, 7, 2}, {1, 4, 0, 3}};
    for (const auto& c : cases)
        EXPECT_EQ(find_pixel<uint8_t>(row + c.channel, c.channels, 12 / c.channels, uint8_t(c.value)),
                  c.found)
            << c.value << " in " << c.channel;
    EXPECT_EQ(find_pixel<uint8_t>(row, 3, 0, 5), 0);
}

TEST(AnyPixel, TwistsPlanesAndPixels) {
    const float matrix[3][4] = {{0.5f, 0, 0, 0}, {0, 0.5f, 0, 0.25f}, {0, 0, 1, -300}};
    const uint8_t src[] = {1, 3, 255, 9, 5, 255, 100, 9};
    uint8_t dst[8]{};
    twist_pixels<uint8_t>({{src, 0}, {src + 1, 0}, {src + 2, 0}}, {{dst, 0}, {dst + 1, 0}, {dst + 2, 0}}, 4,
                          {2, 1}, matrix);
    EXPECT_EQ(std::vector(dst, dst + 8), std::vector<uint8_t>({0, 2, 0, 0, 2, 128, 0, 0}));
}

TEST(AnyPixel, NotANumberBecomesTheHighestSample) {
    const float nan = NAN, twist[3][4] = {{NAN, 0, 0, 0}, {}, {}};
    const int16_t zero = 0;
    uint8_t converted = 0, scaled = 0;
    int16_t twisted[3]{};
    convert_pixels<float, uint8_t>({}, {&nan, 0}, {&converted, 0}, {1, 1});
    scale_pixels<float>({}, {&nan, 0}, {&scaled, 0}, {1, 1}, 0, 1);
    twist_pixels<int16_t>({{&zero, 0}, {&zero, 0}, {&zero, 0}},
                          {{twisted, 0}, {twisted + 1, 0}, {twisted + 2, 0}}, 1, {1, 1}, twist);
    EXPECT_EQ(converted, 255);
    EXPECT_EQ(scaled, 255);
    EXPECT_EQ(twisted[0], 32767);
}

TEST(AnyPixel, CoversPixelsByTheirAlphas) {
    const uint8_t a[] = {200, 100, 50, 128}, b[] = {100, 200, 250, 100};
    const uint8_t expected[12][4] = {{119, 88, 73, 177},   {39, 19, 9, 50},      {60, 30, 15, 77},
                                     {58, 57, 57, 100},    {79, 68, 63, 126},    {139, 128, 123, 228},
                                     {249, 199, 174, 177}, {78, 39, 19, 50},     {121, 60, 30, 77},
                                     {127, 138, 143, 100}, {170, 159, 154, 126}, {255, 255, 255, 228}};
    const uint8_t half = 128, opaque = 255;
    for (int type = 0; type < 12; ++type) {
        uint8_t pixel[4], kept[4] = {1, 2, 3, 77}, alpha;
        composite_row(ZelAlphaType(type), {4, 3}, {a, a + 3, 4}, {b, b + 3, 4}, pixel, 1);
        composite_alphas(ZelAlphaType(type), {4, 3}, {a, a + 3, 4}, {b, b + 3, 4}, pixel, 1);
        EXPECT_EQ(std::vector(pixel, pixel + 4), std::vector(expected[type], expected[type] + 4)) << type;
        composite_alphas(ZelAlphaType(type), {1, 0}, {nullptr, a + 3, 1}, {nullptr, b + 3, 1}, &alpha, 1);
        EXPECT_EQ(alpha, expected[type][3]);
        composite_row(ZelAlphaType(type), {4, 3}, {a, &half, 0}, {b, &opaque, 0}, kept, 1);
        EXPECT_EQ(kept[3], 77);
        if (type == zelAlphaOver) EXPECT_EQ(kept[0], 149);
    }
    uint8_t premultiplied[4];
    const uint8_t quarter = 64;
    premultiply_row({4, 3}, {a, a + 3, 4}, premultiplied, 1, true);
    EXPECT_EQ(std::vector(premultiplied, premultiplied + 4), std::vector<uint8_t>({100, 50, 25, 128}));
    premultiply_row({4, 3}, {a, &quarter, 0}, premultiplied, 1, true);
    EXPECT_EQ(std::vector(premultiplied, premultiplied + 4), std::vector<uint8_t>({50, 25, 12, 64}));
}
