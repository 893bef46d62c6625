#include <cmath>
#include <limits>

#include "tests/support/every_level.h"
#include "tests/zel/image/threshold_stats/threshold_stats_cases.h"

namespace {
TEST_P(EveryLevel, ThresholdsAndComparisonsFollowTheFormula) {
    for (const auto& c : thresholds_16u) expect_formula(c);
    for (const auto& c : thresholds_16s) expect_formula(c);
    for (const auto& c : thresholds_32f) expect_formula(c);
    for (const auto& c : comparisons) expect_formula(c);
}

template <class Sample> std::vector<Sample> every_value() {
    if constexpr (std::is_same_v<Sample, float>) {
        return {-INFINITY, -2, -1, -1e-40f, -0.f, 0, 1e-40f, 0.5f, 1, 1.5f, 2, INFINITY, NAN, -NAN};
    } else {
        std::vector<Sample> values(1 << 8 * sizeof(Sample));
        for (size_t i = 0; i < values.size(); ++i) values[i] = static_cast<Sample>(i);
        return values;
    }
}
template <class Sample> std::vector<Sample> some_limits() {
    if constexpr (std::is_same_v<Sample, float>)
        return every_value<float>();
    else
        return {std::numeric_limits<Sample>::min(), 1, 100, std::numeric_limits<Sample>::max()};
}

template <class Limit, class Sample> Limit as_argument(const Sample* of_channels) {
    if constexpr (std::is_pointer_v<Limit>)
        return of_channels;
    else
        return *of_channels;
}

// Each channel has the next threshold of the list.
template <class Sample, class Limit, int samples, int limited> struct Thresholds {
    const char* layout;
    std::vector<Sample> values = every_value<Sample>(), limits = some_limits<Sample>();

    // expected(sample, channel), where a channel has a threshold
    template <class Run, class Expected>
    void check(const char* rule, const Run& run, const Expected& expected) {
        const int count = static_cast<int>(values.size()), step = count * samples * int{sizeof(Sample)};
        std::vector<Sample> src(count * samples), found(count * samples, 77);
        for (int i = 0; i < count * samples; ++i) src[i] = values[(i / samples + i % samples) % count];
        ASSERT_EQ(run(src.data(), step, found.data(), step, ZelSize{count, 1}), zelStsNoErr)
            << layout << rule;
        for (int i = 0; i < count * samples; ++i) {
            const Sample wanted = i % samples < limited ? expected(src[i], i % samples) : Sample{77};
            ASSERT_EQ(memcmp(&found[i], &wanted, sizeof wanted), 0)
                << layout << rule << " of " << +src[i] << " gives " << +found[i] << " instead of " << +wanted;
        }
    }

    template <class GT, class LT, class GTVal, class LTVal, class LTValGTVal>
    void check_all(const GT& gt, const LT& lt, const GTVal& gt_val, const LTVal& lt_val,
                   const LTValGTVal& lt_val_gt_val) {
        const Sample below[] = {3, 4, 5, 6}, above[] = {13, 14, 15, 16};
        for (size_t first = 0; first < limits.size(); ++first) {
            Sample limit[4], upper[4];
            for (int c = 0; c < 4; ++c) {
                limit[c] = limits[(first + c) % limits.size()];
                upper[c] = std::max(limit[c], limits[(first + 2 * c + 1) % limits.size()]);
            }
            const Limit t = as_argument<Limit>(limit), u = as_argument<Limit>(upper);
            const Limit b = as_argument<Limit>(below), a = as_argument<Limit>(above);
            // Numbers that can't be compared end at the threshold, or count as being below it.
            const auto unordered = [](Sample x, Sample y) { return x != x || y != y; };
            check(" GT", with(gt, t), [&](Sample x, int c) { return x < limit[c] ? x : limit[c]; });
            check(" LT", with(lt, t), [&](Sample x, int c) { return x > limit[c] ? x : limit[c]; });
            check(" GTVal", with(gt_val, t, a), [&](Sample x, int c) { return x > limit[c] ? above[c] : x; });
            const auto from_below = [&](Sample x, int c) {
                return x < limit[c] || unordered(x, limit[c]) ? below[c] : x;
            };
            check(" LTVal", with(lt_val, t, b), from_below);
            check(" LTValGTVal", with(lt_val_gt_val, t, b, u, a),
                  [&](Sample x, int c) { return x > upper[c] ? above[c] : from_below(x, c); });
        }
    }
};

TEST_P(EveryLevel, ThresholdsHoldForEveryValueAndLayout) {
#define CHECK_LAYOUT(layout, Sample, Limit, samples, limited)                                  \
    Thresholds<Sample, Limit, samples, limited>{#layout}.check_all(                            \
        zelImgThresholdGT_##layout, zelImgThresholdLT_##layout, zelImgThresholdGTVal_##layout, \
        zelImgThresholdLTVal_##layout, zelImgThresholdLTValGTVal_##layout);
    ZEL_THRESHOLD_LAYOUTS(CHECK_LAYOUT)
#undef CHECK_LAYOUT
}

TEST_P(EveryLevel, ComparisonsHoldForEveryValue) {
    const std::vector<uint8_t> values = every_value<uint8_t>();
    uint8_t found[256];
    for (int value = 0; value < 256; ++value)
        for (ZelCmpOp op : {zelCmpLess, zelCmpLessEq, zelCmpEq, zelCmpGreaterEq, zelCmpGreater}) {
            ASSERT_EQ(
                zelImgCompareC_8u_c1(values.data(), 1, static_cast<uint8_t>(value), found, 1, {256, 1}, op),
                0);
            for (int i = 0; i < 256; ++i) {
                const bool holds[] = {i<value, i <= value, i == value, i >= value, i> value};
                ASSERT_EQ(found[i], holds[op] ? 255 : 0) << i << ", " << value << ", operator " << op;
            }
        }
}

// Two things are wrong at a time: the first that is looked at decides.
TEST_P(EveryLevel, ThresholdsAndComparisonsRefuseInOrder) {
    uint8_t p[4] = {7};
    uint8_t* const null = nullptr;
    const auto two_sided = [&](uint8_t* src, int step, ZelSize roi) {
        return zelImgThresholdLTValGTVal_8u_c1(src, step, p, 4, roi, 20, 0, 10, 0);
    };
    EXPECT_EQ(two_sided(null, 4, {0, 1}), zelStsNullPtrErr);
    EXPECT_EQ(two_sided(p, 0, {0, 1}), zelStsSizeErr);
    EXPECT_EQ(two_sided(p, 0, {1, 1}), zelStsStepErr);
    EXPECT_EQ(two_sided(p, 4, {1, 1}), zelStsThresholdErr);
    EXPECT_EQ(zelImgThresholdGT_8u_c3(p, 0, p, 4, {1, 1}, nullptr), zelStsNullPtrErr);
    const ZelCmpOp unknown = ZelCmpOp(5);
    EXPECT_EQ(zelImgCompareC_8u_c1(p, 0, 1, null, 4, {1, 1}, zelCmpEq), zelStsNullPtrErr);
    EXPECT_EQ(zelImgCompareC_8u_c1(p, 0, 1, p, 4, {0, 1}, zelCmpEq), zelStsStepErr);
    EXPECT_EQ(zelImgCompareC_8u_c1(p, 4, 1, p, 4, {0, 1}, unknown), zelStsSizeErr);
    EXPECT_EQ(zelImgCompareC_8u_c1(p, 4, 1, p, 4, {1, 1}, unknown), zelStsNotSupportedModeErr);
    EXPECT_EQ(p[0], 7);
}

// A specification and a buffer of exactly the sizes that are asked for
struct Counting {
    Counting(ZelDataType type, float lower, float upper, int levels) : level_count(levels) {
        int spec_size = 0, buffer_size = 0;
        EXPECT_EQ(zelImgHistogramGetSize(type, {1, 1}, &levels, 1, 1, &spec_size, &buffer_size), zelStsNoErr);
        spec_memory.resize(spec_size);
        buffer.resize(buffer_size);
        status = zelImgHistogramUniformInit(type, &lower, &upper, &levels, 1, spec());
    }
    ZelHistogramSpec* spec() { return reinterpret_cast<ZelHistogramSpec*>(spec_memory.data()); }

    std::vector<float> levels() {
        std::vector<float> found(level_count);
        float* const channel = found.data();
        EXPECT_EQ(zelImgHistogramGetLevels(spec(), &channel), zelStsNoErr);
        return found;
    }
    template <class Sample, class Operation>
    std::vector<int> count(const Operation& histogram, const Plane<const Sample>& plane) {
        std::vector<int> bins(level_count - 1, -1);
        EXPECT_EQ(histogram(plane.data, plane.stride, plane.size(), bins.data(), spec(), buffer.data()),
                  zelStsNoErr);
        return bins;
    }

    int level_count;
    ZelStatus status;
    std::vector<uint8_t> spec_memory, buffer;
};

TEST(Histogram, LevelsAreSpreadEvenly) {
    EXPECT_EQ(Counting(zelDataType16u, 0, 4000, 5).levels(), (std::vector<float>{0, 1000, 2000, 3000, 4000}));
    EXPECT_EQ(Counting(zelDataType16u, -0.72f, 20.06f, 3).levels(), (std::vector<float>{0, 9, 20}));
    EXPECT_EQ(Counting(zelDataType8u, 0, 30, 23).levels()[11], 15);   // the step rounded first gives 14
    EXPECT_EQ(Counting(zelDataType32f, -1, 2, 4).levels(), (std::vector<float>{-1, 0, 1, 2}));
    EXPECT_EQ(Counting(zelDataType32f, 0, INFINITY, 2).levels(), (std::vector<float>{0, INFINITY}));
    EXPECT_EQ(Counting(zelDataType8u, 0, 256, 257).status, zelStsNoErr);
    Counting narrow(zelDataType8u, 0, 3, 7);
    EXPECT_EQ(narrow.status, zelStsSizeWrn);
    EXPECT_EQ(narrow.levels(), (std::vector<float>{0, 0, 1, 1, 2, 2, 3}));
}

TEST(Histogram, BinsHoldTheSamplesBetweenTheirLevels) {
    const auto check = [](const auto& histogram, auto sample, ZelDataType type, float lower, float upper,
                          int levels) {
        using Sample = decltype(sample);
        Counting counting(type, lower, upper, levels);
        const Image<Sample> noisy = noise<Sample>({301, 100});
        for (int x = 0; x < 301; ++x) noisy->row(0)[x] = static_cast<Sample>(x);
        const std::vector<int> bins = counting.count<Sample>(histogram, noisy);
        const std::vector<float> limits = counting.levels();
        for (int k = 0; k < levels - 1; ++k) {
            int expected = 0;
            for (int y = 0; y < 100; ++y)
                for (int x = 0; x < 301; ++x)
                    expected += limits[k] <= noisy->row(y)[x] && noisy->row(y)[x] < limits[k + 1];
            EXPECT_EQ(bins[k], expected) << "bin " << k << " of type " << type;
        }
    };
    check(zelImgHistogram_8u_c1, uint8_t{}, zelDataType8u, 0, 256, 257);
    check(zelImgHistogram_8u_c1, uint8_t{}, zelDataType8u, -50, 300, 8);
    check(zelImgHistogram_8u_c1, uint8_t{}, zelDataType8u, 300, 400, 3);
    check(zelImgHistogram_16u_c1, uint16_t{}, zelDataType16u, 0, 1024, 1025);
    check(zelImgHistogram_16u_c1, uint16_t{}, zelDataType16u, -1e9f, 1e9f, 8);
    check(zelImgHistogram_16s_c1, int16_t{}, zelDataType16s, -300, 300, 4);
    check(zelImgHistogram_16s_c1, int16_t{}, zelDataType16s, -40000, 40000, 9);
}

TEST(Histogram, SizeOfTheImageChangesNoBin) {
    Image<uint16_t> small(ZelSize{100, 100}), large(ZelSize{300, 300});
    for (int y = 0; y < 300; ++y)
        for (int x = 0; x < 300; ++x)
            small->row(y % 100)[x % 100] = large->row(y)[x] = static_cast<uint16_t>((x % 100 + y % 100) % 25);
    for (auto [lower, upper, levels] : {std::tuple{0.f, 24.f, 5}, {-0.72f, 20.06f, 3}}) {
        Counting counting(zelDataType16u, lower, upper, levels);
        std::vector<int> once = counting.count<uint16_t>(zelImgHistogram_16u_c1, small);
        for (int& bin : once) bin *= 9;
        EXPECT_EQ(counting.count<uint16_t>(zelImgHistogram_16u_c1, large), once);
    }
}

TEST(Histogram, RefusesWhatItCannotCount) {
    int spec_size = -1, buffer_size = -1;
    const auto size = [&](ZelDataType type, ZelSize roi, std::vector<int> levels, int channels) {
        return zelImgHistogramGetSize(type, roi, levels.empty() ? nullptr : levels.data(), channels, 1,
                                      &spec_size, &buffer_size);
    };
    const ZelDataType unknown = ZelDataType(2);
    EXPECT_EQ(size(unknown, {0, 1}, {}, 2), zelStsNullPtrErr);
    EXPECT_EQ(size(unknown, {0, 1}, {2, 2}, 2), zelStsSizeErr);
    EXPECT_EQ(size(unknown, {1, 1}, {1, 2}, 2), zelStsNumChannelsErr);
    EXPECT_EQ(size(unknown, {1, 1}, {2, 1, 2}, 3), zelStsHistoNofLevelsErr);
    EXPECT_EQ(size(zelDataType8u, {1, 1}, {INT32_MAX, INT32_MAX, INT32_MAX}, 3), zelStsSizeErr);
    EXPECT_EQ(spec_size, -1);
    EXPECT_EQ(size(unknown, {1, 1}, {2}, 1), zelStsDataTypeErr);
    EXPECT_EQ(buffer_size, 0);

    std::vector<uint8_t> guard(200, 0xA5);
    ZelHistogramSpec* const spec = reinterpret_cast<ZelHistogramSpec*>(guard.data());
    const auto init = [&](ZelDataType type, float lower, float upper, int levels, int channels = 1) {
        return zelImgHistogramUniformInit(type, &lower, &upper, &levels, channels, spec);
    };
    EXPECT_EQ(zelImgHistogramUniformInit(unknown, nullptr, nullptr, nullptr, 2, nullptr), zelStsDataTypeErr);
    EXPECT_EQ(zelImgHistogramUniformInit(zelDataType8u, nullptr, nullptr, nullptr, 2, spec),
              zelStsNullPtrErr);
    EXPECT_EQ(init(zelDataType8u, 1, 1, 1, 2), zelStsNumChannelsErr);
    EXPECT_EQ(init(zelDataType8u, 1, 1, 1), zelStsHistoNofLevelsErr);
    EXPECT_EQ(init(zelDataType8u, 1, 1, 2), zelStsRangeErr);
    EXPECT_EQ(init(zelDataType8u, NAN, 1, 2), zelStsRangeErr);
    EXPECT_EQ(init(zelDataType16u, 0, 3e9f, 2), zelStsRangeErr);
    EXPECT_EQ(init(zelDataType16s, -3e9f, 0, 2), zelStsRangeErr);
    EXPECT_EQ(guard, std::vector<uint8_t>(200, 0xA5));

    Counting counting(zelDataType8u, 0, 256, 3), floats(zelDataType32f, 0, 256, 3);
    std::vector<uint8_t> pixels(8), buffer(1024, 0xA5);
    int bins[2] = {-1, -1};
    const auto count = [&](int step, ZelSize roi, const ZelHistogramSpec* levels) {
        return zelImgHistogram_8u_c1(pixels.data(), step, roi, bins, levels, buffer.data());
    };
    EXPECT_EQ(count(0, {0, 1}, nullptr), zelStsNullPtrErr);
    EXPECT_EQ(count(0, {0, 1}, spec), zelStsSizeErr);
    EXPECT_EQ(count(3, {4, 2}, spec), zelStsStepErr);
    EXPECT_EQ(count(4, {4, 2}, spec), zelStsBadArgErr);
    EXPECT_EQ(count(4, {4, 2}, floats.spec()), zelStsDataTypeErr);
    const uint16_t pixel = 65535;   // whose counter would lie far behind the buffer
    EXPECT_EQ(zelImgHistogram_16u_c1(&pixel, 2, {1, 1}, bins, counting.spec(), buffer.data()),
              zelStsDataTypeErr);
    float* no_levels = nullptr;
    EXPECT_EQ(zelImgHistogramGetLevels(spec, &no_levels), zelStsBadArgErr);
    EXPECT_EQ(bins[0], -1);
    EXPECT_EQ(buffer, std::vector<uint8_t>(1024, 0xA5));
}
}
