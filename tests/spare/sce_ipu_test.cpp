#include "spare/sce_ipu.h"

#include <gtest/gtest.h>

#include <functional>

#include "core/convert.h"
#include "core/error.h"
#include "core/image.h"
#include "tests/support/noise.h"
#include "tests/support/same_samples.h"

namespace {
// A function of whole coordinates that works out each value once
class Field {
  public:
    explicit Field(std::function<int(int, int)> formula)
        : known_(std::make_shared<Known>(Known{std::move(formula), {}})) {}
    int operator()(int x, int y) const {
        constexpr int offset = 200, columns = 2100, unknown = INT32_MIN;
        const size_t at = size_t(y + offset) * columns + x + offset;
        std::vector<int>& values = known_->values;
        if (at >= values.size()) values.resize(at + columns, unknown);
        if (values[at] == unknown) {
            const int value = known_->formula(x, y);
            values[at] = value;
        }
        return values[at];
    }

  private:
    struct Known {
        std::function<int(int, int)> formula;
        std::vector<int> values;
    };
    std::shared_ptr<Known> known_;   // by all copies
};

int divided(int64_t value, int bits) { return static_cast<int>(std::nearbyint(std::ldexp(value, -bits))); }
int saturated(int value) { return std::clamp(value, -32768, 32767); }

Field box(const Field& from, int radius) {
    return Field([=](int x, int y) {
        int64_t sum = 0;
        for (int j = -radius; j <= radius; ++j)
            for (int i = -radius; i <= radius; ++i) sum += from(x + i, y + j);
        return radius == 4 ? divided(sum * 202, 14) : divided(sum * (radius == 1 ? 455 : 164), 12);
    });
}
Field enlarged(const Field& from, int step) {
    return Field([=](int x, int y) {
        const int i = x / step, j = y / step, across = x % step * 16 / step, down = y % step * 16 / step;
        const auto row = [&](int k) {
            return divided(from(i, k) * (16 - across) + from(i + 1, k) * across, 4);
        };
        return divided(row(j) * (16 - down) + row(j + 1) * down, 4);
    });
}
struct Lines {
    Field a, b;
};
Lines lines_of(const Field& plane, int radius, const SceNumbers::Edges& e) {
    const Field mean = box(plane, radius);
    const Field deviation =
        box(Field([=](int x, int y) { return std::abs(mean(x, y) - plane(x, y)); }), radius);
    const Field a([=](int x, int y) {
        return std::clamp(std::min(mean(x, y) * (e.g1 - e.g0) + e.g0, 4096) * deviation(x, y), e.thr0,
                          e.thr1);
    });
    return {a,
            Field([=](int x, int y) { return std::max(mean(x, y) - divided(a(x, y) * mean(x, y), 12), 0); })};
}
Field filtered(const Field& plane, int step, int radius, const SceNumbers::Edges& edges) {
    const Lines lines =
        lines_of(Field([=](int x, int y) { return plane(step * x, step * y); }), radius, edges);
    const Field a = enlarged(lines.a, step), b = enlarged(lines.b, step);
    // Beyond the plane, positions between samples are never asked for.
    return Field([=](int x, int y) {
        const bool inside = x >= 0 && y >= 0;
        const int a_here = inside ? a(x, y) : lines.a(x / step, y / step),
                  b_here = inside ? b(x, y) : lines.b(x / step, y / step);
        return std::min(divided(a_here * plane(x, y), 12) + b_here, 255);
    });
}

Field samples_of(Channel<const uint8_t> plane) {
    return Field([=](int x, int y) -> int {
        return plane.nearest_row(y)[std::clamp(x, 0, plane.width - 1) * plane.step];
    });
}

// One sample after the other, by the formulas alone
void plain_enhancement(const SceNumbers& n, Frame src, Nv12<uint8_t> dst) {
    const auto from = channels_of<const uint8_t>(src);
    const auto to = channels_of<uint8_t>(dst);
    const Field source = samples_of(from[0]);
    const Field near = filtered(source, 2, 2, n.local), far = filtered(near, 8, 4, n.global);
    const Field tone([=](int x, int y) { return n.tone[far(x, y)]; }),
        gain([=](int x, int y) { return n.tone_gain[far(x, y)]; });

    const Field is_dark([=](int x, int y) { return tone(8 * x, 8 * y) <= n.highlights_thr; });
    const Field middle_gain = enlarged(box(Field([=](int x, int y) {
                                               for (int i = 0; i < 9; ++i)
                                                   if (!is_dark(x + i / 3 - 1, y + i % 3 - 1)) return 2048;
                                               const int level = tone(8 * x, 8 * y);
                                               return 2048 + divided(level * (255 - level), 3);
                                           }),
                                           1),
                                       8);
    const Field fine([=](int x, int y) {
        return saturated(divided((source(8 * x, 8 * y) - near(8 * x, 8 * y)) * gain(8 * x, 8 * y), 10));
    });
    const Field mean = box(fine, 2);
    const Field activity = box(Field([=](int x, int y) { return std::abs(fine(x, y) - mean(x, y)); }), 2);
    const Field fine_gain =
        enlarged(Field([=](int x, int y) {
                     return std::min(std::min(activity(x, y), n.de_thr_high) * n.de_slope, n.de_max_gain);
                 }),
                 8);
    for (int y = 0; y < to[0].height; ++y)
        for (int x = 0; x < to[0].width; ++x) {
            const int detail = saturated(divided((source(x, y) - near(x, y)) * fine_gain(x, y), 11) +
                                         divided((near(x, y) - far(x, y)) * middle_gain(x, y), 11));
            to[0].row(y)[x] = std::clamp(tone(x, y) + saturated(divided(detail * gain(x, y), 10)), 0, 255);
        }
    for (int i : {1, 2}) {
        const Field colour = filtered(samples_of(from[i]), 2, 1, n.chroma);
        for (int y = 0; y < to[i].height; ++y)
            for (int x = 0; x < to[i].width; ++x) {
                const int before = source(2 * x, 2 * y), after = to[0].row(2 * y)[2 * x];
                const int ratio = divided(n.reciprocal[before] * after, before < 128 ? 3 : 8);
                const int follows = std::min(
                    divided(int64_t{ratio} * n.chroma_sat + int64_t{n.chroma_rest} * n.chroma_sat, 10), 8191);
                to[i].row(y)[x * to[i].step] =
                    std::clamp(divided((colour(x, y) - 128) * follows, 10) + 128, 0, 255);
            }
    }
}

TEST(SceIpu, EverySampleFollowsTheFormulas) {
    ko_qv_sce_settings strong = sce_tuned({100, 127, 255});
    strong.global_linear_g1 = 320;
    strong.highlights_thr = 120;
    for (const ZelSize size : {ZelSize{2, 2}, {17, 9}, {501, 403}, {900, 500}})
        for (const ko_qv_sce_settings& settings : {ko_qv_sce_settings{}, strong}) {
            const Nv12Image source(size), expected(size), result(size);
            const Image<uint8_t> grain = noise<uint8_t>(size, 1),
                                 colours = noise<uint8_t>({size.width, size.height}, 2);
            // Steps, slopes and grain
            for (int y = 0; y < size.height; ++y)
                for (int x = 0; x < size.width; ++x)
                    source.luma->row(y)[x] = std::clamp((x / 37 * 61 + y / 53 * 83) % 230 + x % 37 / 4 +
                                                            grain->row(y)[x] % (1 + x / 37 % 3 * 20),
                                                        0, 255);
            for (int y = 0; y < source.chroma->height; ++y)
                for (int x = 0; x < source.chroma->width; ++x)
                    source.chroma->row(y)[x] = 90 + y / 29 * 17 % 60 + colours->row(y)[x] % 20;
            plain_enhancement(SceNumbers(settings), source, expected);
            ko_qv_sce_ipu_ref(settings, source, result);
            EXPECT_TRUE(same_samples(result, expected)) << size.width << " x " << size.height;
        }
}

TEST(SceIpu, FlatPlanesFollowTheToneCurve) {
    const struct {
        int strength;
        std::array<int, 6> levels;
    } cases[] = {{128, {16, 32, 59, 107, 180, 230}}, {255, {33, 58, 94, 142, 198, 230}}};
    constexpr int levels[] = {10, 20, 40, 80, 160, 230};
    for (const auto& [strength, expected] : cases)
        for (int i = 0; i < 6; ++i) {
            const Nv12Image source({40, 30}), result({40, 30});
            for (int y = 0; y < 30; ++y) std::fill_n(source.luma->row(y), 40, levels[i]);
            for (int y = 0; y < 15; ++y) std::fill_n(source.chroma->row(y), 40, 128);
            ko_qv_sce_ipu_ref(sce_tuned({0, 0, strength}), source, result);
            for (int y = 0; y < 30; ++y)
                for (int x = 0; x < 40; ++x) ASSERT_EQ(result.luma->row(y)[x], expected[i]) << levels[i];
        }
}

TEST(SceIpu, TellsTheUnitItsSettingsInNumbers) {
    ko_qv_sce_settings settings;
    const SceNumbers n(settings);
    EXPECT_EQ(n.de_slope, 204);
    EXPECT_EQ(n.de_max_gain, 4096);
    EXPECT_EQ(n.chroma_sat, 593);
    EXPECT_EQ(n.chroma_rest, 741);
    const std::pair<int, int> reciprocals[] = {{0, 8191}, {1, 8191}, {127, 65}, {128, 2048}};
    for (const auto& [i, value] : reciprocals) EXPECT_EQ(n.reciprocal[i], value) << i;
    EXPECT_EQ(n.tone_gain[0], 8191);
    settings.gce_y_high = 0;   // tones stay
    for (int i = 1; i < 256; ++i) {
        EXPECT_EQ(SceNumbers(settings).tone[i], i);
        EXPECT_EQ(SceNumbers(settings).tone_gain[i], 1024);
    }
    settings.gce_p = 0;
    EXPECT_THROW(SceNumbers{settings}, Error);
}
}
