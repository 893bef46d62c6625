#include "tests/support/every_level.h"
#include "tests/zel/filter/surrounded.h"
#include "zel/filter/operations.h"
#include "zel/filter/window.h"

namespace {
struct Pixels {
    ZelSize kernel;
    int channels;
    bool keep_fourth;
};

// Taps are multiples of 1/8, so that double precision holds every sum.
template <class Source, class Destination> void expect_exact(const Pixels& pixels) {
    Noise random;
    const auto [size, channels, keep_fourth] = pixels;
    for (int round = 0; round < 20; ++round) {
        const ZelSize roi{between(1, 9, random), between(1, 5, random)};
        const ZelPoint anchor{between(-1, size.width, random), between(-1, size.height, random)};
        std::vector<double> kernel(size.width * size.height);
        for (double& tap : kernel) tap = between(-9, 16, random) / 8.0;
        const int above = size.height - 1 - anchor.y, left = size.width - 1 - anchor.x;
        Surrounded<Source> src({roi.width * channels, roi.height},
                               {left * channels, above, anchor.x * channels, anchor.y}, random);
        for (int y = -above; y < roi.height + anchor.y; ++y)
            for (int x = -left * channels; x < (roi.width + anchor.x) * channels; ++x)
                src.at(x, y) = static_cast<Source>(int(src.at(x, y)));
        std::vector<Destination> dst(roi.width * channels * roi.height, 7);
        const zel::Planes<Source, Destination> planes{src.region(), src.step(), dst.data(),
                                                      roi.width * channels * int{sizeof(Destination)}, roi};
        ASSERT_EQ(zel::filter_pixels(planes, kernel.data(), size, anchor, channels, keep_fourth), 0);
        for (int i = 0; i < int(dst.size()); ++i) {
            const int x = i % (roi.width * channels), y = i / (roi.width * channels);
            double sum = 0;
            for (int k = 0; k < int(kernel.size()); ++k)
                sum += kernel[k] *
                       src.at(x + (anchor.x - k % size.width) * channels, y + anchor.y - k / size.width);
            if constexpr (std::is_integral_v<Destination>)
                sum = std::clamp<double>(std::nearbyint(sum), std::numeric_limits<Destination>::min(),
                                         std::numeric_limits<Destination>::max());
            ASSERT_EQ(dst[i], keep_fourth && i % 4 == 3 ? 7 : static_cast<Destination>(sum));
        }
    }
}

TEST(PlainWindow, FiltersPixelsOfAnyKind) {
    const struct {
        const char* name;
        void (*expect)(const Pixels&);
        Pixels pixels;
    } cases[] = {
        {"8 bits, row, three channels", expect_exact<uint8_t, uint8_t>, {{5, 1}, 3, false}},
        {"8 bits, row, four channels", expect_exact<uint8_t, uint8_t>, {{4, 1}, 4, false}},
        {"8 bits, fourth channel kept", expect_exact<uint8_t, uint8_t>, {{3, 3}, 4, true}},
        {"8 bits to float, column", expect_exact<uint8_t, float>, {{1, 3}, 1, false}},
        {"8 bits to float, 2-D", expect_exact<uint8_t, float>, {{5, 4}, 3, false}},
        {"16 bits, 2-D", expect_exact<int16_t, int16_t>, {{4, 3}, 1, false}},
        {"16 bits to float, 2-D", expect_exact<int16_t, float>, {{7, 2}, 4, false}},
        {"16 bits unsigned, row", expect_exact<uint16_t, uint16_t>, {{9, 1}, 3, false}},
        {"16 bits unsigned, column, fourth channel kept",
         expect_exact<uint16_t, uint16_t>,
         {{1, 5}, 4, true}},
        {"float, 2-D", expect_exact<float, float>, {{3, 5}, 3, false}},
        {"float, column, fourth channel kept", expect_exact<float, float>, {{1, 4}, 4, true}},
        {"double", expect_exact<double, double>, {{8, 3}, 1, false}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        c.expect(c.pixels);
    }
}

TEST(PlainWindow, HasTheDerivativesOfRamps) {
    const double down[] = {1, 2, 1, 0, 0, 0, -1, -2, -1}, left[] = {-1, 0, 1, -2, 0, 2, -1, 0, 1};
    const int16_t across[] = {0, 1, 2, 0, 1, 2, 0, 1, 2},
                  steep[] = {-32768, -32768, -32768, 0, 0, 0, 9, 9, 32767};
    const auto derivative = [](const int16_t* ramp, const double* mask) {
        int16_t result = 7;
        const zel::Planes<int16_t> planes{ramp + 4, 6, &result, 2, {1, 1}};
        EXPECT_EQ(zel::filter_pixels(planes, mask, {3, 3}, {1, 1}, 1, false), 0);
        return result;
    };
    EXPECT_EQ(derivative(across, left), -8);
    EXPECT_EQ(derivative(across, down), 0);
    EXPECT_EQ(derivative(steep, down), 32767);
    const double nan[9] = {NAN};
    EXPECT_EQ(derivative(across, nan), 0);
}

TEST_P(EveryLevel, DoubleKernelsReadTheirWindowAlone) {
    std::vector<double> src(30 * 3, INFINITY), dst(20);
    for (int y = 0; y < 3; ++y)
        for (int x = 0; x < 22; ++x) src[y * 30 + x] = x + 100 * y;
    const double ones[9] = {1, 1, 1, 1, 1, 1, 1, 1, 1};
    int size;
    ASSERT_EQ(zelImgFilter2DGetBufferSize_64f({3, 3}, 20, &size), 0);
    const bool has_buffer = GetParam() >= zelCpuLevelSsse3 && GetParam() <= zelCpuLevelSse41;
    EXPECT_EQ(size, has_buffer ? 243 : 0);
    uint8_t buffer[243];
    const auto filter = [&](int src_step, uint8_t* memory) {
        return zelImgFilter2D_64f_c1(&src[31], src_step, dst.data(), 160, {20, 1}, ones, {3, 3}, {1, 1},
                                     memory);
    };
    EXPECT_EQ(filter(175, nullptr), zelStsStepErr);
    EXPECT_EQ(filter(240, nullptr), has_buffer ? zelStsNullPtrErr : zelStsNoErr);
    ASSERT_EQ(filter(240, buffer), 0);
    for (int x = 0; x < 20; ++x) EXPECT_EQ(dst[x], 9 * (x + 101));
    EXPECT_EQ(zelImgFilter2DGetBufferSize_64f({3, 0}, 20, &size), zelStsSizeErr);
    EXPECT_EQ(zelImgFilter2DGetBufferSize_64f({3, 0}, 20, nullptr), zelStsNullPtrErr);
}
}
