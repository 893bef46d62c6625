#include "engines/enhance/sce.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>

#include "bench/support/threads.h"
#include "core/error.h"
#include "scenes/picture.h"
#include "tests/support/same_samples.h"

namespace {
// The enhancement as it is defined, sample by sample, over planes that go on without end.
struct Layer {
    Layer(int width, int height, int margin_samples, const std::function<double(int x, int y)>& formula)
        : w(width + 2 * margin_samples), margin(margin_samples), samples(w * (height + 2 * margin_samples)) {
        for (size_t i = 0; i < samples.size(); ++i)
            samples[i] = static_cast<float>(formula(int(i) % w - margin, int(i) / w - margin));
    }
    double operator()(int x, int y) const { return samples[(y + margin) * w + x + margin]; }
    // Linearly, `factor` times larger
    double enlarged(int factor, int x, int y) const {
        const double u = (x + 0.5) / factor - 0.5, v = (y + 0.5) / factor - 0.5;
        const int i = int(std::floor(u)), j = int(std::floor(v));
        const double s = u - i, t = v - j;
        return std::nearbyint((1 - t) * ((1 - s) * (*this)(i, j) + s * (*this)(i + 1, j)) +
                              t * ((1 - s) * (*this)(i, j + 1) + s * (*this)(i + 1, j + 1)));
    }
    double mean(int radius, int x, int y, const std::function<double(double)>& value = {}) const {
        double sum = 0;
        for (int j = -radius; j <= radius; ++j)
            for (int i = -radius; i <= radius; ++i) {
                const double sample = (*this)(x + i, y + j);
                sum += value ? value(sample) : sample;
            }
        return std::round(sum / ((2 * radius + 1) * (2 * radius + 1)));
    }
    int w, margin;
    std::vector<float> samples;
};
double square(double v) { return v * v; }
double slope(const Layer& guide, int radius, int epsilon, int x, int y) {
    const double variance =
        std::max(guide.mean(radius, x, y, square) - square(guide.mean(radius, x, y)), 0.0);
    const double half = std::nearbyint(variance / 2), divisor = half + epsilon / 2;
    return divisor ? std::nearbyint(half * 32768 / divisor) : 0;
}
double on_line(double a, double b, double sample) {
    return std::min(std::nearbyint(a * sample / 32768) + b, 255.0);
}

Image<uint8_t> enhanced(Plane<const uint8_t> luma, const ko_qv_sce_settings& s, const ToneCurve& curve) {
    const auto input = [&](int x, int y) -> double {
        return luma.row(std::clamp(y, 0, luma.height - 1))[std::clamp(x, 0, luma.width - 1)];
    };
    const int w8 = (luma.width + 7) / 8, h8 = (luma.height + 7) / 8;
    const Layer half(4 * w8, 4 * h8, 64, [&](int x, int y) { return input(2 * x, 2 * y); });
    const Layer a(4 * w8, 4 * h8, 60, [&](int x, int y) { return slope(half, 2, s.local_epsilon, x, y); });
    const auto offset = [](const Layer& guide, const Layer& slopes, int radius) {
        return [&, radius](int x, int y) {
            const double mean = guide.mean(radius, x, y);
            return mean - std::nearbyint(slopes(x, y) * mean / 32768);
        };
    };
    const Layer b(4 * w8, 4 * h8, 60, offset(half, a, 2));
    const auto near = [&](int x, int y) {
        return on_line(a.enlarged(2, x, y), b.enlarged(2, x, y), input(x, y));
    };
    const Layer near8(w8, h8, 12, [&](int x, int y) { return near(8 * x + 3, 8 * y + 3); });
    const Layer global_a(w8, h8, 7, [&](int x, int y) { return slope(near8, 5, s.global_epsilon, x, y); });
    const Layer global_b(w8, h8, 7, offset(near8, global_a, 5));
    const auto far = [&](int x, int y) {
        return int(on_line(global_a.enlarged(8, x, y), global_b.enlarged(8, x, y), near(x, y)));
    };
    const Layer far8(w8, h8, 5, [&](int x, int y) { return far(8 * x + 3, 8 * y + 3); });
    const Layer unsmoothed(w8, h8, 2, [&](int x, int y) {
        for (int i = 0; i < 9; ++i)
            if (curve.level[int(far8(x + i % 3 - 1, y + i / 3 - 1))] > s.highlights_thr) return 8192.0;
        const int level = curve.level[int(far8(x, y))];
        return 8192 + std::nearbyint(level * (255 - level) / 2.0);
    });
    const Layer middle(w8, h8, 1, [&](int x, int y) { return unsmoothed.mean(1, x, y); });
    const auto fine = [&](int x, int y, double background) {
        return std::nearbyint((input(x, y) - near(x, y)) * curve.gain[int(background)] / 4096);
    };
    const Layer fine8(w8, h8, 4, [&](int x, int y) { return fine(8 * x + 3, 8 * y + 3, far8(x, y)); });
    const Layer fine_gain(w8, h8, 1, [&](int x, int y) {
        const double squares = fine8.mean(2, x, y, [](double v) { return std::min(v * v, 32767.0); });
        const double variance = std::abs(squares - std::min(square(fine8.mean(2, x, y)), 32767.0));
        const double deviation =
            std::nearbyint(std::sqrt(std::min(variance, std::round(square(s.de_thr_high)))) * 4096);
        return std::nearbyint(deviation * int(s.de_max_gain / s.de_thr_high * 16384) / 8192);
    });
    return picture_of<uint8_t>(luma.size(), [&](int x, int y) {
        const int background = far(x, y);
        const double detail = std::nearbyint((near(x, y) - background) * curve.gain[background] / 4096);
        const double base = std::clamp(
            std::nearbyint(detail * middle.enlarged(8, x, y) / 8192) + curve.level[background], 0.0, 255.0);
        return std::clamp(base + std::nearbyint(fine(x, y, background) * fine_gain.enlarged(8, x, y) / 8192),
                          0.0, 255.0);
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
        const Image<uint8_t> expected = enhanced(picture.luma, settings, ToneCurve(settings));
        const ThreadLimit threads(size.width == 501 ? 1 : 0);
        ko_qv_sce(settings, picture);
        EXPECT_TRUE(same_samples(picture.luma, expected)) << size.width;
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
            const ToneCurve curve(settings_at(gain, strength));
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
}
