#include "zel/filter/fixed_mask.h"

#include <gtest/gtest.h>

#include "tests/zel/filter/surrounded.h"
#include "zel/core/mxcsr.h"

using namespace zel;

namespace {
// What a mask makes of pictures that are 100 in one place and 0 elsewhere
const struct {
    const char* name;
    FixedMask mask;
    int in_the_centre, on_the_left, below, below_and_left;
} masks[] = {
    {"Sobel x", sobel_x, 0, 400, 0, 100},
    {"Sobel x, reversed", sobel_x_reversed, 0, -400, 0, -100},
    {"Sobel y", sobel_y, 0, 0, 400, 100},
    {"Prewitt x", prewitt_x, 0, 300, 0, 100},
    {"Prewitt y", prewitt_y, 0, 0, 300, 100},
    {"Scharr x", scharr_x, 0, -1600, 0, -300},
    {"Scharr x, reversed", scharr_x_reversed, 0, 1600, 0, 300},
    {"Scharr y", scharr_y, 0, 0, 1600, 300},
    {"second x, 3x3", second_x_3x3, -400, 400, 0, 100},
    {"second y, 3x3", second_y_3x3, -400, 0, 400, 100},
    {"high-pass 3x3", high_pass_3x3, 800, -300, -300, -100},
    {"sharpen 3x3", sharpen_3x3, 200, -38, -38, -12},
    {"Gauss 3x3", gauss_3x3, 25, 25, 25, 6},
    {"low-pass 3x3", low_pass_3x3, 11, 33, 33, 11},
    {"first x, 5x5", first_x_5x5, 0, 4800, 0, 1500},
    {"first y, 5x5", first_y_5x5, 0, 0, 4800, 1500},
    {"second x, 5x5", second_x_5x5, -1200, 1600, 0, 500},
    {"second y, 5x5", second_y_5x5, -1200, 0, 1600, 500},
    {"mixed 5x5", mixed_5x5, 0, 0, 0, 900},
    {"Laplace 5x5", laplace_5x5, 2000, -1200, -1200, -700},
    {"Gauss 5x5", gauss_5x5, 22, 28, 28, 8},
    {"high-pass 5x5", high_pass_5x5, 2400, -1000, -1000, -400},
    {"low-pass 5x5", low_pass_5x5, 4, 40, 40, 16},
};

TEST(FixedMask, AnswersToPlainPictures) {
    const auto answer = [](const FixedMask& mask, const auto& is_bright) {
        const int centre = mask.side / 2;
        std::vector<uint8_t> picture;
        for (int y = -centre; y <= centre; ++y)
            for (int x = -centre; x <= centre; ++x) picture.push_back(is_bright(x, y) ? 100 : 0);
        int16_t result = 7;
        const Planes<uint8_t, int16_t> planes{&picture[picture.size() / 2], mask.side, &result, 2, {1, 1}};
        EXPECT_EQ(filter_fixed(planes, mask), 0);
        return result;
    };
    for (const auto& m : masks) {
        SCOPED_TRACE(m.name);
        EXPECT_EQ(answer(m.mask, [](int x, int y) { return !x && !y; }), m.in_the_centre);
        EXPECT_EQ(answer(m.mask, [](int x, int) { return x < 0; }), m.on_the_left);
        EXPECT_EQ(answer(m.mask, [](int, int y) { return y > 0; }), m.below);
        EXPECT_EQ(answer(m.mask, [](int x, int y) { return x < 0 && y > 0; }), m.below_and_left);
    }
}

template <class Source, class Destination = Source> void expect_exact_sums() {
    Noise random;
    for (const auto& m : masks)
        for (const auto& [channels, keep_fourth] : {std::pair{1, false}, {3, false}, {4, false}, {4, true}}) {
            const ZelSize roi{between(1, 9, random), between(1, 5, random)};
            const int side = m.mask.side, centre = side / 2, row = roi.width * channels, dst_row = row + 1;
            Surrounded<Source> src({row, roi.height}, {centre * channels, centre, centre * channels, centre},
                                   random);
            for (int y = -centre; y < roi.height + centre; ++y)
                for (int x = -centre * channels; x < row + centre * channels; ++x)
                    src.at(x, y) =
                        static_cast<Source>(int(src.at(x, y)));   // so that sums of floats are exact
            std::vector<Destination> dst(roi.height * dst_row - 1, 77);
            const Planes<Source, Destination> planes{src.region(), src.step(), dst.data(),
                                                     dst_row * int{sizeof(Destination)}, roi};
            ASSERT_EQ(filter_fixed(planes, m.mask, channels, keep_fourth), 0);
            for (int i = 0; i < int(dst.size()); ++i) {
                const int x = i % dst_row, y = i / dst_row;
                double expected = 0;
                for (int k = 0; k < side * side; ++k)
                    expected += m.mask.taps[k] *
                                double(src.at(x + (k % side - centre) * channels, y + k / side - centre));
                using Limits = std::numeric_limits<Destination>;
                if constexpr (Limits::is_integer)
                    expected = std::clamp<double>(std::nearbyint(expected / m.mask.divisor), Limits::min(),
                                                  Limits::max());
                else
                    expected = float(expected) * (1.0f / m.mask.divisor);
                const bool written = x < row && !(keep_fourth && x % 4 == 3);
                ASSERT_EQ(dst[i], written ? expected : 77)
                    << m.name << " at " << x << ", " << y << " of " << channels << " channels";
            }
        }
}

TEST(FixedMask, SumsAreExact) {
    expect_exact_sums<uint8_t>();
    expect_exact_sums<int16_t>();
    expect_exact_sums<uint16_t>();
    expect_exact_sums<float>();
    expect_exact_sums<uint8_t, int16_t>();
    expect_exact_sums<int8_t, int16_t>();
}

// The results around a single sample on black
template <class Source, class Destination = Source>
std::vector<Destination> spread(const FixedMask& mask, Source sample) {
    std::vector<Source> src(9 * 9);
    src[4 * 9 + 4] = sample;
    std::vector<Destination> dst(5 * 5);
    const Planes<Source, Destination> planes{
        &src[2 * 9 + 2], 9 * sizeof(Source), dst.data(), 5 * sizeof(Destination), {5, 5}};
    EXPECT_EQ(filter_fixed(planes, mask), 0);
    return {dst[12], dst[13], dst[18], dst[14], dst[19], dst[24]};   // at it, beside, diagonal, two away ...
}

TEST(FixedMask, RoundsOnceWhateverTheCallerHasSet) {
    const uint32_t before = zelSetMxcsrRounding(0x4000);   // up
    const auto laplace = spread<uint8_t, int16_t>(laplace_5x5, 255);
    const auto gauss_5 = spread<uint16_t>(gauss_5x5, 65535);
    const auto gauss_3 = spread<int16_t>(gauss_3x3, -10), sharpened = spread<int16_t>(sharpen_3x3, 12);
    const std::vector<uint8_t> flat(25, 100);
    uint8_t mean = 0;
    filter_fixed<uint8_t, uint8_t>({&flat[12], 5, &mean, 1, {1, 1}}, low_pass_5x5);
    zelSetMxcsrRounding(before);
    EXPECT_EQ(laplace, std::vector<int16_t>({5100, 1530, 0, -1020, -765, -255}));
    EXPECT_EQ(gauss_5, std::vector<uint16_t>({14576, 5968, 3558, 1377, 803, 230}));
    EXPECT_EQ(gauss_3, std::vector<int16_t>({-2, -1, -1, 0, 0, 0}));
    EXPECT_EQ(sharpened, std::vector<int16_t>({24, -2, -2, 0, 0, 0}));
    EXPECT_EQ(mean, 100);
}

TEST(FixedMask, FloatsAreDividedInSinglePrecision) {
    EXPECT_EQ(spread(low_pass_3x3, 17.f)[0], 1.88888896f);
    EXPECT_EQ(spread(low_pass_5x5, 5.f)[0], 0.199999988f);
    EXPECT_EQ(spread(gauss_5x5, 1.f)[0], 0.222416803f);
}

TEST(FixedMask, HugeSamplesLeaveNoTraceBeyondTheirWindows) {
    for (const float strange : {1e8f, NAN})
        for (const auto& m : masks) {
            const int centre = m.mask.side / 2;
            std::vector<float> src(12 * 12, 0.1f), plain(8 * 8), dst(8 * 8);
            const auto filter = [&](std::vector<float>& to) {
                filter_fixed<float, float>({&src[2 * 12 + 2], 48, to.data(), 32, {8, 8}}, m.mask);
            };
            filter(plain);
            src[5 * 12 + 5] = strange;
            filter(dst);
            for (int i = 0; i < 64; ++i) {
                const int x = 3 - i % 8 + centre, y = 3 - i / 8 + centre, side = m.mask.side;
                const bool counts = x >= 0 && x < side && y >= 0 && y < side && m.mask.taps[y * side + x];
                EXPECT_EQ(dst[i] == plain[i], !counts) << m.name << " at " << i % 8 << ", " << i / 8;
            }
        }
}
}
