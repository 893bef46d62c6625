#include "engines/enhance/sce.h"

#include <cmath>
#include <vector>

#include "core/box.h"
#include "core/histogram.h"
#include "core/log.h"
#include "core/numbers.h"
#include "core/rounding.clh"
#include "core/vector_code.h"
#include "engines/enhance/guided_filter.h"
#include "platform/parallel.h"

namespace {
constexpr char tag[] = "KO_QV_SCE";
constexpr int one = 8192;   // a gain of 1 in the maps

// What depends on samples far away, found for the whole picture before its rows are enhanced
struct Layers {
    Lines near;                              // leave out fine detail
    Lines far;                               // leave out middle detail, too
    Grid<uint16_t> middle_gain, fine_gain;   // what both kinds are multiplied by, for 8x8 pixels
};

// What the gains are found by, for each 8x8 pixels of a row: the new level without detail, and the mean
// square of fine detail, as strong as the curve makes it. `memory` has three rows for whole blocks.
VECTOR_CODE void measure_blocks(Plane<const uint8_t> luma, Plane<const uint8_t> near, const Lines& far,
                                const SceCurve& curve, int y, Plane<int> memory, uint8_t* tones,
                                float* squares) {
    constexpr float of_rounding = 1 / 6.0f;   // what whole levels add to the squares, in luma and in `near`
    const uint8_t *luma_rows[8], *near_rows[8];
    for (int i = 0; i < 8; ++i) {
        luma_rows[i] = luma.nearest_row(8 * y + i);
        near_rows[i] = near.nearest_row(8 * y + i);
    }
    int *const levels = memory.row(1), *const details = memory.row(2);
    block_sums<3>(luma.width, memory.row(0), levels, [&](int i, int x) { return near_rows[i][x]; });
    block_sums<3>(luma.width, memory.row(0), details, [&](int i, int x) {
        const int16_t detail = luma_rows[i][x] - near_rows[i][x];
        return detail * detail;
    });
    for (int x = 0; x < memory.width / 8; ++x) {
        const int level = round_to_byte(on_line(far.a.row(y)[x], far.b.row(y)[x], levels[x] / 64.0f));
        const float gain = curve.gain[level] / 4096.0f;
        tones[x] = curve.level[level];
        squares[x] = std::max(details[x] / 64.0f - of_rounding, 0.0f) * gain * gain;
    }
}

// Middle detail is strengthened most in middle tones, and not at all beside highlights.
Grid<uint16_t> middle_detail_gain(Plane<const uint8_t> tones, int highlights) {
    const Image<uint16_t> gains = box_filtered<uint16_t>(
        tones, 1, [=](int tone) { return tone > highlights; },
        [](int bright, int tone) { return bright ? one : one + rounded<1>(tone * (255 - tone)); });
    return grid_of(box_filtered<uint16_t>(
        Plane<const uint16_t>(gains), 1, [](int gain) { return gain; },
        [](int sum, int) { return box_mean(sum, 1.0 / 9); }));
}

// Fine detail vanishes where there is little, and is multiplied by `de_max_gain` where its deviation reaches
// `de_thr_high`.
Grid<uint16_t> fine_detail_gain(Plane<const float> squares, const ko_qv_sce_settings& s) {
    const float area = (2 * s.de_radius + 1) * (2 * s.de_radius + 1);
    return grid_of(box_filtered<uint16_t, float>(
        squares, s.de_radius, [](float square) { return square; },
        [&](float sum, float) {
            return round_to_int(std::min(1.0f, std::sqrt(sum / area) / s.de_thr_high) * s.de_max_gain * one);
        }));
}

Layers layers_of(Plane<const uint8_t> luma, const ko_qv_sce_settings& s, const SceCurve& curve) {
    const GuidedFilterParams local{.scale = 1, .radius = s.local_radius, .epsilon = s.local_epsilon},
        global{.scale = 3, .radius = s.global_radius, .epsilon = s.global_epsilon};
    Lines near_lines(luma, local);
    const Image<uint8_t> near(luma.size());
    follow_lines(near_lines, local, luma, near);
    Lines far_lines(near, global);
    const ZelSize size = grid_size(luma.size(), 3);
    const Image<uint8_t> tones(size);
    const Image<float> squares(size);
    parallel_for(size.height, [&](int y) {
        const Image<int> memory({8 * size.width, 3});
        measure_blocks(luma, near, far_lines, curve, y, memory, tones->row(y), squares->row(y));
    });
    return {std::move(near_lines), std::move(far_lines), middle_detail_gain(tones, s.highlights_thr),
            fine_detail_gain(squares, s)};
}

// `count` samples from column `first` of row y on
void enhance(const Layers& layers, const SceCurve& curve, int first, int y, int count, uint8_t* samples) {
    using Floats = float[enlarged_at_once];   // Whole levels would leave contours in a smooth sky.
    Floats near_a, near_b, far_a, far_b, middle, fine, near, far;
    enlarge<1>(layers.near.a, first, y, count, near_a);
    enlarge<1>(layers.near.b, first, y, count, near_b);
    enlarge<3>(layers.far.a, first, y, count, far_a);
    enlarge<3>(layers.far.b, first, y, count, far_b);
    enlarge<3>(layers.middle_gain, first, y, count, middle);
    enlarge<3>(layers.fine_gain, first, y, count, fine);

    uint8_t below[enlarged_at_once], above[enlarged_at_once];   // the whole levels beside `far`
    int16_t gain_below[enlarged_at_once], gain_above[enlarged_at_once];
    for (int x = 0; x < count; ++x) {
        near[x] = on_line(near_a[x], near_b[x], samples[x]);
        far[x] = on_line(far_a[x], far_b[x], near[x]);
        below[x] = static_cast<int>(far[x]);
        above[x] = std::min(below[x] + 1, 255);
    }
    look_up(curve.gain, below, gain_below, count);
    look_up(curve.gain, above, gain_above, count);
    for (int x = 0; x < count; ++x) {
        const float gain = (gain_below[x] + (gain_above[x] - gain_below[x]) * (far[x] - below[x])) / 4096;
        const float base = (far[x] + (near[x] - far[x]) * middle[x] / one) * gain;
        const float detail = (samples[x] - near[x]) * fine[x] / one * gain;
        samples[x] = round_to_byte(std::clamp(base, 0.0f, 255.0f) + detail);
    }
}

VECTOR_CODE void enhance_row(const Layers& layers, const SceCurve& curve, int y, uint8_t* row, int width) {
    for (int x = 0; x < width; x += enlarged_at_once)
        enhance(layers, curve, x, y, std::min(enlarged_at_once, width - x), row + x);
}
}

// A scene is entirely dark if more than `share` of its pixels are no brighter than `level`, for all three. If
// one of these shares is only reached at `not_dark` times its level, the scene isn't dark at all.
static constexpr struct {
    int level;
    double share;
} dark[] = {{10, 0.05}, {35, 0.5}, {80, 0.95}};
static constexpr double not_dark = 1.8;
static constexpr float dark_scene_gce_p = 0.1f;

double darkness_of(Plane<const uint8_t> luma) {
    constexpr int band = 64;
    std::vector<Histogram> bands((luma.height + band - 1) / band);
    parallel_for_bands(luma.height, band, [&](int begin, int end) {
        bands[begin / band] = ko_qv_compute_histogram(luma.part({0, begin, luma.width, end - begin}));
    });
    const auto count = [&](int level) {
        double sum = 0;
        for (const Histogram& rows : bands) sum += rows[level];
        return sum;
    };
    double times = 0;   // how many times `level` the scene reaches: the largest of the three
    for (const auto& [level, share] : dark) {
        // Parts of a level count, too. So a little more light changes little, even if a wall or a sky has one
        // level all over.
        double left = share * luma.width * luma.height;
        int reached = 0;
        while (count(reached) <= left) left -= count(reached++);
        times = std::max(times, (reached + left / count(reached)) / (level + 1));
    }
    return 1 - std::log(times) / std::log(not_dark);
}

float gce_p_for(Plane<const uint8_t> luma, float gce_p) {
    const double darkness = std::min(darkness_of(luma), 1.0);
    if (darkness <= 0 || gce_p <= dark_scene_gce_p) return gce_p;
    LOG_INFO(tag, "The scene is dark enough to boost SCE's GCE parameter.");
    return gce_p * std::pow(dark_scene_gce_p / gce_p, static_cast<float>(darkness));
}

SceCurve::SceCurve(const ko_qv_sce_settings& settings) {
    const float high = settings.gce_y_high, p = settings.gce_p, log_p = std::log(p);
    const int end = static_cast<int>(256 * high);
    for (int i = 0; i < 256; ++i) {
        const float lifted =
            i < end ? (std::log(i * (1 / 255.0f) + p) - log_p) / (std::log(high + p) - log_p) * (255 * high)
                    : i;
        level[i] = static_cast<uint8_t>(std::clamp(std::lround(lifted), 0L, 255L));
        if (i) gain[i] = static_cast<int16_t>(std::min(std::lround(lifted / i * 4096), 32767L));
    }
    gain[0] = gain[1];
}

VECTOR_CODE void saturate(float chroma_sat, const uint8_t* before, const uint8_t* after, uint8_t* chroma,
                          int count) {
    const int share = static_cast<int>(4096 * chroma_sat);
    const int rest = static_cast<int>(4096 * (1 - chroma_sat) / chroma_sat);
    const auto follow = [](uint8_t colour, int16_t by) -> uint8_t {
        const int16_t distance = colour - 128;
        return std::clamp(rounded<12>(distance * by), -128, 127) + 128;
    };
#pragma GCC ivdep   // the planes are apart
    for (int x = 0; x < count; ++x) {
        const int ratio = round_to_int(after[2 * x] * 4096.0f / std::max<int>(before[2 * x], 1));
        const int16_t gain = std::min(rounded<12>((std::min(ratio, 65535) + rest) * share), 32767);
        chroma[2 * x] = follow(chroma[2 * x], gain);
        chroma[2 * x + 1] = follow(chroma[2 * x + 1], gain);
    }
}

void ko_qv_sce(const ko_qv_sce_settings& given, Nv12<uint8_t> picture) {
    ko_qv_sce_settings settings = given;
    if (settings.chroma_denoise) {
        const GuidedFilterParams params{.radius = settings.chroma_radius, .epsilon = settings.chroma_epsilon};
        filter_colours(picture, picture,
                       [&](auto from, auto to) { ko_qv_guided_filter_tiled(params, from, to); });
    }
    settings.gce_p = gce_p_for(picture.luma, settings.gce_p);
    const SceCurve curve(settings);
    const Layers layers = layers_of(picture.luma, settings, curve);
    const int width = picture.luma.width, height = picture.luma.height;
    parallel_for((height + 1) / 2, [&](int pair) {
        uint8_t* const row = picture.luma.row(2 * pair);
        const std::vector<uint8_t> before(row, row + width);
        for (int y = 2 * pair; y < std::min(2 * pair + 2, height); ++y)
            enhance_row(layers, curve, y, picture.luma.row(y), width);
        if (pair < picture.chroma.height)
            saturate(settings.chroma_sat, before.data(), row, picture.chroma.row(pair),
                     picture.chroma.width / 2);
    });
}
