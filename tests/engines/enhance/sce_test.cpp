#include "engines/enhance/sce.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "core/error.h"
#include "engines/enhance/guided_filter.h"
#include "scenes/picture.h"
#include "tests/support/threads.h"

namespace {
// at(x, y) linearly between the middles of blocks of `side` x `side` pixels
template <class At> double enlarged(int side, int x, int y, const At& at) {
    const double u = (x + 0.5) / side - 0.5, v = (y + 0.5) / side - 0.5;
    const int i = int(std::floor(u)), j = int(std::floor(v));
    const auto across = [&](int row) { return at(i, row) * (i + 1 - u) + at(i + 1, row) * (u - i); };
    return across(j) * (j + 1 - v) + across(j + 1) * (v - j);
}
double smoothed(const Lines& lines, int side, int x, int y, double sample) {
    const auto coefficient = [&](const Grid<uint16_t>& grid) {
        return enlarged(side, x, y, [&](int i, int j) { return grid.at(i, j); });
    };
    return coefficient(lines.a) * sample / 32768 + coefficient(lines.b) / 128;
}

// The enhancement as it is defined, sample by sample
Image<double> enhanced(const Image<uint8_t>& luma, const ko_qv_sce_settings& s, const SceCurve& curve) {
    const ZelSize size = luma->size(), blocks{(size.width + 7) / 8, (size.height + 7) / 8};
    const GuidedFilterParams local{.scale = 1, .radius = 2, .epsilon = s.local_epsilon},
        global{.scale = 3, .radius = 5, .epsilon = s.global_epsilon};
    const Image<uint8_t> near(size);
    ko_qv_guided_filter_tiled(local, luma, near);
    const Lines near_lines(luma, local), far_lines(near, global);

    // Of blocks of 8x8 pixels; beyond the edges, they repeat.
    using Blocks = Image<double>;
    const auto at = [&](const Blocks& values, int x, int y) {
        return values->nearest_row(y)[std::clamp(x, 0, blocks.width - 1)];
    };
    const auto mean_in = [&](int x, int y, const auto& value) {
        double sum = 0;
        for (int i = 0; i < 64; ++i)
            sum += value(std::min(8 * x + i % 8, size.width - 1), std::min(8 * y + i / 8, size.height - 1));
        return sum / 64;
    };
    const auto mean_around = [&](const Blocks& values, int radius) {
        return picture_of<double>(blocks, [&, radius](int x, int y) {
            double sum = 0;
            for (int j = -radius; j <= radius; ++j)
                for (int i = -radius; i <= radius; ++i) sum += at(values, x + i, y + j);
            return sum / ((2 * radius + 1) * (2 * radius + 1));
        });
    };
    const Blocks level = picture_of<double>(blocks, [&](int x, int y) {
        const double mean = mean_in(x, y, [&](int u, int v) { return near->row(v)[u]; });
        return std::nearbyint(on_line(far_lines.a.at(x, y), far_lines.b.at(x, y), mean));
    });
    const auto middle = [&](int x, int y) {
        for (int i = 0; i < 9; ++i)
            if (curve.level[int(at(level, x + i % 3 - 1, y + i / 3 - 1))] > s.highlights_thr) return 1.0;
        const int tone = curve.level[int(at(level, x, y))];
        return 1 + tone * (255 - tone) / 16384.0;
    };
    const auto energy = [&](int x, int y) {
        const double squares = mean_in(x, y, [&](int u, int v) {
            const double fine = luma->row(v)[u] - near->row(v)[u];
            return fine * fine;
        });
        const double gain = curve.gain[int(at(level, x, y))] / 4096.0;
        return std::max(squares - 1 / 6.0, 0.0) * gain * gain;   // without what rounding adds
    };
    const Blocks middle_gain = mean_around(picture_of<double>(blocks, middle), 1),
                 energies = mean_around(picture_of<double>(blocks, energy), 2);
    const auto fine_gain = [&](int x, int y) {
        return std::min(std::sqrt(at(energies, x, y)) / s.de_thr_high, 1.0) * s.de_max_gain;
    };
    return picture_of<double>(size, [&](int x, int y) {
        const double sample = luma->row(y)[x], smooth = smoothed(near_lines, 2, x, y, sample),
                     base = smoothed(far_lines, 8, x, y, smooth),
                     lift = std::lerp(curve.gain[int(base)], curve.gain[std::min(int(base) + 1, 255)],
                                      base - int(base)) /
                            4096,
                     middle_detail = (smooth - base) *
                                     enlarged(8, x, y, [&](int i, int j) { return at(middle_gain, i, j); }),
                     fine_detail = (sample - smooth) * enlarged(8, x, y, fine_gain);
        return std::clamp(std::clamp((base + middle_detail) * lift, 0.0, 255.0) + fine_detail * lift, 0.0,
                          255.0);
    });
}

ko_qv_sce_settings settings_at(int gain, int strength) {
    return sce_runtime_settings(sce_tuned({144, 255, strength}), {0, 0, 120, 4, uint8_t(gain)});
}

TEST(Sce, EverySampleFollowsItsDefinition) {
    for (const ZelSize size : {ZelSize{2, 2}, {17, 9}, {501, 403}, {899, 600}, {1920, 1080}}) {
        Nv12Image picture = still_life(size, 0.01f, 1);
        for (int y = 0; y < size.height / 3; ++y)
            for (int x = 0; x < size.width; ++x)
                picture.luma->row(y)[x] = std::min(picture.luma->row(y)[x] * 2, 255);
        const ko_qv_sce_settings settings = settings_at(4, 128);
        const Image<double> expected = enhanced(picture.luma, settings, SceCurve(settings));
        const ThreadLimit threads(size.width == 501 ? 1 : 0);
        ko_qv_sce(settings, picture);
        for (int y = 0; y < size.height; ++y)
            for (int x = 0; x < size.width; ++x)
                ASSERT_NEAR(picture.luma->row(y)[x], expected->row(y)[x], 0.55)
                    << size.width << ": " << x << ", " << y;
    }
}

TEST(Sce, ThinLinesAreAsStrongWhereverTheyAre) {
    ko_qv_sce_settings version_1 = settings_at(1, 200);
    version_1.de_thr_high = 9.4f;
    for (const ko_qv_sce_settings& settings : {version_1, settings_at(32, 128)})
        for (const int line : {60, 140}) {
            const auto result = [&](bool is_row, int at) {
                Nv12Image picture = flat({43, 41}, 128);
                picture.luma = picture_of<uint8_t>(
                    {43, 41}, [&](int x, int y) { return (is_row ? y : x) == at ? line : 100; });
                ko_qv_sce(settings, picture);
                const auto level = [&](int i) { return picture.luma->row(is_row ? i : 20)[is_row ? 20 : i]; };
                return level(at) - level(at + 1);
            };
            const int first = result(false, 16);
            EXPECT_GE(std::abs(first), 40) << line;
            for (int at = 16; at < 24; ++at) {
                EXPECT_NEAR(result(false, at), first, 1) << line << " in column " << at;
                EXPECT_NEAR(result(true, at), first, 1) << line << " in row " << at;
            }
        }
}

TEST(Sce, FlatPlanesTakeTheCurvesLevel) {
    const int levels[] = {20, 40, 80, 160, 230};
    const struct {
        int gain, strength, expected[5];
    } cases[] = {{1, 128, {32, 59, 107, 180, 230}}, {1, 255, {58, 94, 142, 198, 230}},
                 {32, 128, {28, 52, 94, 160, 230}}, {64, 128, {24, 44, 80, 160, 230}},
                 {96, 128, {20, 40, 80, 160, 230}}, {255, 255, {20, 40, 80, 160, 230}}};
    for (const auto& [gain, strength, expected] : cases)
        for (int i = 0; i < 5; ++i) {
            const SceCurve curve(settings_at(gain, strength));
            EXPECT_EQ(curve.level[levels[i]], expected[i]) << gain << ", " << strength;
            const Nv12Image picture = flat({40, 24}, levels[i]);
            ko_qv_sce(settings_at(gain, strength), picture);
            for (int y = 0; y < 24; ++y)
                for (int x = 0; x < 40; ++x)
                    ASSERT_EQ(picture.luma->row(y)[x], expected[i]) << x << ", " << y;
        }
    const Nv12Image dark = flat({40, 24}, 10);   // counts as a dark scene
    ko_qv_sce(settings_at(1, 128), dark);
    EXPECT_EQ(dark.luma->row(3)[3], 33);
}

// Dark scenes are lifted more, but none turns darker for a little more light.
TEST(Sce, MoreLightMakesPicturesBrighter) {
    const struct {
        const char* name;
        int (*level)(int x, int white);
    } scenes[] = {
        {"from black to white", [](int x, int white) { return x * white / 255; }},
        {"with an even wall", [](int x, int white) { return x < 160 ? x * white / 510 : white; }},
        {"in fog, without black", [](int x, int white) { return (60 + x) * white / 510; }},
    };
    for (const auto& [name, level] : scenes) {
        double last = 0;
        for (int white = 50; white <= 140; white += 2) {
            Nv12Image picture = flat({256, 64}, 128);
            picture.luma =
                picture_of<uint8_t>({256, 64}, [&, level = level](int x, int) { return level(x, white); });
            ko_qv_sce(settings_at(1, 200), picture);
            double sum = 0;
            for (int x = 0; x < 256; ++x) sum += picture.luma->row(32)[x];
            EXPECT_GT(sum / 256, last - 1) << white << ", " << name;
            last = sum / 256;
        }
    }
}

TEST(Sce, RampsStayRamps) {
    for (const int gain : {1, 16, 32, 64, 96, 255})
        for (const float noise : {0.0f, 0.7f}) {
            std::mt19937 random(1);
            std::normal_distribution<float> normal;
            Nv12Image picture = flat({1024, 64}, 128);
            picture.luma = picture_of<uint8_t>({1024, 64}, [&](int x, int) {
                return std::clamp(int(std::lround(x / 16.0f + normal(random) * noise)), 0, 255);
            });
            const auto means = [&] {
                std::array<double, 16> result{};
                for (int y = 0; y < 64; ++y)
                    for (int x = 0; x < 1024; ++x) result[x / 64] += picture.luma->row(y)[x] / 4096.0;
                return result;
            };
            const auto before = means();
            ko_qv_sce(settings_at(gain, 128), picture);
            const auto after = means();
            for (int i = 0; i < 16; ++i) {
                EXPECT_GE(after[i], before[i] - 0.5) << gain << ", " << i;
                if (i) EXPECT_GE(after[i], after[i - 1] + 2) << gain << ", " << i;
            }
        }
}

TEST(Sce, NoiseInBlackStaysBlack) {
    std::mt19937 random(2);
    Nv12Image picture = flat({320, 200}, 128);
    picture.luma = picture_of<uint8_t>({320, 200}, [&](int x, int) { return x < 160 ? random() % 4 : 200; });
    ko_qv_sce(settings_at(1, 128), picture);
    for (int y = 0; y < 200; ++y)
        for (int x = 0; x < 130; ++x) ASSERT_LT(picture.luma->row(y)[x], 8);
}

TEST(Sce, ColoursFollowTheLuma) {
    const struct {
        int before, after, chroma, expected;
    } cases[] = {{100, 100, 178, 178}, {100, 200, 178, 207}, {100, 200, 78, 49}, {50, 0, 178, 149},
                 {0, 255, 129, 136},   {0, 255, 200, 255},   {0, 255, 20, 0}};
    for (const auto& [before, after, chroma, expected] : cases) {
        const uint8_t from[] = {uint8_t(before), 9}, to[] = {uint8_t(after), 9};
        uint8_t colour[] = {uint8_t(chroma), 128};
        saturate(0.58f, from, to, colour, 1);
        EXPECT_EQ(colour[0], expected) << before << " " << after << " " << chroma;
        EXPECT_EQ(colour[1], 128);
    }
}

TEST(Sce, TuningIsMapped) {
    const ko_qv_sce_settings s = sce_tuned({128, 64, 128});
    EXPECT_FLOAT_EQ(s.de_thr_high, 2.4556863f);
    EXPECT_FLOAT_EQ(s.de_max_gain, 1.4980392f);
    EXPECT_EQ(s.de_linear_thr_high, 10);
    EXPECT_EQ(s.chroma_linear_g0, 3067);
    EXPECT_FLOAT_EQ(s.gce_p, 0.54823529f);
    EXPECT_THROW(sce_tuned({256, 0, 0}), Error);
    EXPECT_THROW(sce_tuned({0, 0, -1}), Error);
    for (const auto& [gain, high] :
         {std::pair{1, 0.9f}, {2, 0.89056844f}, {48, 0.45671579f}, {96, 0.004f}, {255, 0.004f}})
        EXPECT_NEAR(settings_at(gain, 0).gce_y_high, high, 1e-6f) << gain;
    EXPECT_EQ(sce_runtime_settings(s, {1, 1, 77, -1, 1}).gce_y_high, 0.004f);
    EXPECT_EQ(sce_runtime_settings(s, {1, 1, 77, -1, 1}).roi_ratio, 4);
}

TEST(Sce, ColoursFollowTheLumaAndAreSmoothedIfAskedFor) {
    for (const bool smooth : {false, true}) {
        const Nv12Image picture = flat({40, 24}, 40);   // becomes 59
        for (int y = 0; y < 12; ++y)
            for (int x = 0; x < 40; ++x) picture.chroma->row(y)[x] = (x / 2 + y) % 2 ? 180 : 176;
        ko_qv_sce(sce_runtime_settings(sce_tuned({144, 255, 128}), {0, smooth, 1000, 4, 1}), picture);
        EXPECT_NEAR(picture.chroma->row(5)[20], smooth ? 192 : 194, 1) << smooth;
        EXPECT_NEAR(picture.chroma->row(5)[22], smooth ? 192 : 189, 1) << smooth;
    }
}
}
