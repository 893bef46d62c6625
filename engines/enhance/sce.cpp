#include "engines/enhance/sce.h"

#include <array>
#include <cmath>
#include <vector>

#include "core/log.h"
#include "core/numbers.h"
#include "core/rounding.clh"
#include "core/vector_code.h"
#include "engines/enhance/guided_filter.h"
#include "platform/parallel.h"

namespace {
constexpr char tag[] = "KO_QV_SCE";
constexpr int one = 8192;   // a gain of 1 in the maps

// What depends on samples far away, found for the whole picture before its rows are enhanced: `local` at half
// its size, the others at an eighth
struct Layers {
    Lines local;    // smooth the picture: what they take away is fine detail
    Lines global;   // smooth the result further: what these take away is middle detail
    Grid<uint16_t> middle_gain, fine_gain;
};

constexpr int margin = 14;   // samples beyond each edge of the grids; those farther away have no influence

uint8_t sample_at(Plane<const uint8_t> luma, int x, int y) {
    return luma.nearest_row(8 * y + 3)[std::clamp(8 * x + 3, 0, luma.width - 1)];
}

// The picture without fine detail, at an eighth of its size. Its sample i is sample 8 * i + 3 of the picture,
// a quarter of the way between two lines.
Grid<uint8_t> local_background(Plane<const uint8_t> luma, const Lines& lines) {
    return grid_of<uint8_t>(grid_size(luma.size(), 3), margin, [&](int i, int j) {
        const int x = 4 * i + 1, y = 4 * j + 1;
        const auto at = [&](const Grid<uint16_t>& g) {
            return rounded<4>(9 * g.at(x, y) + 3 * (g.at(x + 1, y) + g.at(x, y + 1)) + g.at(x + 1, y + 1));
        };
        return on_line(at(lines.a), at(lines.b), sample_at(luma, i, j));
    });
}
// The same without middle detail. The samples lie a sixteenth of their distance before the lines.
Grid<uint8_t> global_background(const Grid<uint8_t>& local, const Lines& lines, ZelSize size) {
    return grid_of<uint8_t>(size, margin, [&](int x, int y) {
        const auto at = [&](const Grid<uint16_t>& g) {
            return rounded<8>(225 * g.at(x, y) + 15 * (g.at(x - 1, y) + g.at(x, y - 1)) + g.at(x - 1, y - 1));
        };
        return on_line(at(lines.a), at(lines.b), local.at(x, y));
    });
}

// How much middle detail is strengthened: most in middle tones, and not at all beside highlights
Grid<uint16_t> middle_detail_gain(const Grid<uint8_t>& background, const ToneCurve& curve, int highlights,
                                  ZelSize size) {
    const Grid<uint16_t> gains = grid_of<uint16_t>(size, margin, [&](int x, int y) {
        for (int j = -1; j <= 1; ++j)
            for (int i = -1; i <= 1; ++i)
                if (curve.level[background.at(x + i, y + j)] > highlights) return one;
        const int level = curve.level[background.at(x, y)];
        return one + rounded<1>(level * (255 - level));
    });
    return grid_of<uint16_t>(size, margin, [&](int x, int y) {
        int sum = 0;
        for (int j = -1; j <= 1; ++j)
            for (int i = -1; i <= 1; ++i) sum += gains.at(x + i, y + j);
        return box_mean(sum, 1.0 / 9);
    });
}

constexpr int fine_radius = 2;

// What fine detail is multiplied by: 0 where there is none, `de_max_gain` where its deviation reaches
// `de_thr_high`. `rows` is scratch memory.
VECTOR_CODE void fine_gain_row(Plane<const int16_t> detail, int y, int most_variance, uint32_t factor,
                               Plane<int> rows, uint16_t* gains) {
    constexpr double of_area = 1.0 / 25;
    int *const sums = rows.row(1), *const squares = rows.row(2);
    box_sums(detail, y, fine_radius, rows.row(0), sums, [](int v) { return v; });
    box_sums(detail, y, fine_radius, rows.row(0), squares, [](int v) { return std::min(v * v, 32767); });
    for (int x = 0; x < detail.width; ++x) {
        const int mean = box_mean(sums[x], of_area);
        const int variance = std::abs(box_mean(squares[x], of_area) - std::min(mean * mean, 32767));
        const int deviation =
            to_nearest_even(std::sqrt(static_cast<double>(std::min(variance, most_variance))) * 4096);
        gains[x] = std::min(rounded<13>(std::min<uint32_t>(deviation, 65535) * factor), 65535u);
    }
}

Grid<uint16_t> fine_detail_gain(const Grid<int16_t>& detail, const ko_qv_sce_settings& settings) {
    const int most_variance = static_cast<uint16_t>(std::lround(settings.de_thr_high * settings.de_thr_high));
    const uint32_t factor = static_cast<uint16_t>(settings.de_max_gain / settings.de_thr_high * 16384);
    Grid<uint16_t> gains(detail.samples->size(), 0);
    gains.margin = detail.margin;
    parallel_for_bands(detail.samples->height, 16, [&](int begin, int end) {
        const Image<int> rows({detail.samples->width + 2 * fine_radius, 3});
        for (int y = begin; y < end; ++y)
            fine_gain_row(detail.plane(), y, most_variance, factor, rows, gains.samples->row(y));
    });
    return gains;
}

Layers layers_of(Plane<const uint8_t> luma, const ko_qv_sce_settings& settings, const ToneCurve& curve) {
    const ZelSize size = grid_size(luma.size(), 3);
    Lines local = lines_of(luma, {.scale = 1, .radius = 2, .epsilon = settings.local_epsilon});
    const Grid<uint8_t> near = local_background(luma, local);
    Lines global(near, 5, settings.global_epsilon);
    const Grid<uint8_t> far = global_background(near, global, size);
    const Grid<int16_t> detail = grid_of<int16_t>(size, margin, [&](int x, int y) {
        return rounded<12>((sample_at(luma, x, y) - near.at(x, y)) * curve.gain[far.at(x, y)]);
    });
    return {std::move(local), std::move(global),
            middle_detail_gain(far, curve, settings.highlights_thr, size),
            fine_detail_gain(detail, settings)};
}

// `count` samples from column `first` of row y on
void enhance(const Layers& layers, const ToneCurve& curve, int first, int y, int count, uint8_t* samples) {
    Enlarged local_a, local_b, global_a, global_b, middle, fine;
    enlarge<1>(layers.local.a, first, y, count, local_a);
    enlarge<1>(layers.local.b, first, y, count, local_b);
    enlarge<3>(layers.global.a, first, y, count, global_a);
    enlarge<3>(layers.global.b, first, y, count, global_b);
    enlarge<3>(layers.middle_gain, first, y, count, middle);
    enlarge<3>(layers.fine_gain, first, y, count, fine);

    uint8_t near[enlarged_at_once], far[enlarged_at_once], level[enlarged_at_once];
    int16_t gain[enlarged_at_once];
    for (int x = 0; x < count; ++x) near[x] = on_line(local_a[x], local_b[x], samples[x]);
    for (int x = 0; x < count; ++x) far[x] = on_line(global_a[x], global_b[x], near[x]);
    look_up(curve.level, far, level, count);
    look_up(curve.gain, far, gain, count);
    for (int x = 0; x < count; ++x) {
        const int16_t middle_detail = rounded<12>((near[x] - far[x]) * gain[x]),
                      fine_detail = rounded<12>((samples[x] - near[x]) * gain[x]);
        const int base = std::clamp(level[x] + rounded<13>(middle_detail * middle[x]), 0, 255);
        samples[x] = std::clamp(base + rounded<13>(fine_detail * fine[x]), 0, 255);
    }
}

VECTOR_CODE void enhance_row(const Layers& layers, const ToneCurve& curve, int y, uint8_t* row, int width) {
    for (int x = 0; x < width; x += enlarged_at_once)
        enhance(layers, curve, x, y, std::min(enlarged_at_once, width - x), row + x);
}
}

// A scene is dark when more than these shares of its pixels are no brighter than these levels.
static constexpr struct {
    uint8_t level;
    double share;
} dark[] = {{10, 0.05}, {35, 0.5}, {80, 0.95}};
using DarkPixels = std::array<int, std::size(dark)>;

VECTOR_CODE static DarkPixels count_dark(const uint8_t* row, int width) {
    DarkPixels counts{};
    for (size_t i = 0; i < counts.size(); ++i)
        for (int x = 0; x < width; ++x) counts[i] += row[x] <= dark[i].level;
    return counts;
}

bool ko_qv_sce_is_scene_dark(Plane<const uint8_t> luma) {
    std::vector<DarkPixels> rows(luma.height);
    parallel_for(luma.height, [&](int y) { rows[y] = count_dark(luma.row(y), luma.width); });
    for (size_t i = 0; i < std::size(dark); ++i) {
        double count = 0;
        for (const DarkPixels& row : rows) count += row[i];
        if (!(count > dark[i].share * luma.width * luma.height)) return false;
    }
    return true;
}

ToneCurve::ToneCurve(const ko_qv_sce_settings& settings) {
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
    if (ko_qv_sce_is_scene_dark(picture.luma)) {
        LOG_INFO(tag, "The scene is dark enough to boost SCE's GCE parameter.");
        settings.gce_p = dark_scene_gce_p;
    }
    const ToneCurve curve(settings);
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
