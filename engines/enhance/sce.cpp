#include "engines/enhance/sce.h"

#include <array>
#include <cmath>
#include <vector>

#include "core/log.h"
#include "core/numbers.h"
#include "core/vector_code.h"
#include "engines/enhance/guided_filter.h"
#include "platform/parallel.h"

namespace {
constexpr char tag[] = "KO_QV_SCE";
constexpr int one = 8192;   // a gain of 1 in the maps

// What looks far is found at every eighth sample, for the whole picture; the rows then only look down.
struct Layers {
    Lines local;    // to the background of fine detail, at half the size
    Lines global;   // from there to that of middle detail
    Grid<uint16_t> middle_gain, fine_gain;
};

constexpr int margin = 14;   // of samples that reach into the picture

uint8_t sample_at(Plane<const uint8_t> luma, int x, int y) {
    return luma.nearest_row(8 * y + 3)[std::clamp(8 * x + 3, 0, luma.width - 1)];
}

// The fine detail's background. Sample 8 * i + 3 lies a quarter of the way from one half-size line to the
// next.
Grid<uint8_t> local_background(Plane<const uint8_t> luma, const Lines& lines) {
    return grid_of<uint8_t>(grid_size(luma.size(), 3), margin, [&](int i, int j) {
        const int x = 4 * i + 1, y = 4 * j + 1;
        const auto at = [&](const Grid<uint16_t>& g) {
            return rounded<4>(9 * g.at(x, y) + 3 * (g.at(x + 1, y) + g.at(x, y + 1)) + g.at(x + 1, y + 1));
        };
        return on_line(at(lines.a), at(lines.b), sample_at(luma, i, j));
    });
}
// The middle detail's. The samples lie a sixteenth before the lines.
Grid<uint8_t> global_background(const Grid<uint8_t>& local, const Lines& lines, ZelSize size) {
    return grid_of<uint8_t>(size, margin, [&](int x, int y) {
        const auto at = [&](const Grid<uint16_t>& g) {
            return rounded<8>(225 * g.at(x, y) + 15 * (g.at(x - 1, y) + g.at(x, y - 1)) + g.at(x - 1, y - 1));
        };
        return on_line(at(lines.a), at(lines.b), local.at(x, y));
    });
}

// Middle tones get the most, and the neighbourhood of highlights nothing.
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

// Nothing where fine detail is even, and the most where it deviates by `de_thr_high`.
VECTOR_CODE void fine_gain_row(Plane<const int16_t> detail, int y, int most_variance, uint32_t factor,
                               uint16_t* gains) {
    constexpr int radius = 2;
    constexpr double of_area = 1.0 / 25;
    const std::vector<int> sums = box_sums(detail, y, radius, [](int v) { return v; }),
                           squares =
                               box_sums(detail, y, radius, [](int v) { return std::min(v * v, 32767); });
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
    parallel_for(detail.samples->height, [&](int y) {
        may_throw(fine_gain_row)(detail.plane(), y, most_variance, factor, gains.samples->row(y));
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

VECTOR_CODE void enhance_row(const Layers& layers, const ToneCurve& curve, int y, uint8_t* row, int width) {
    std::vector<uint16_t> maps(6 * width);
    uint16_t *const local_a = maps.data(), *const local_b = local_a + width,
                    *const global_a = local_b + width, *const global_b = global_a + width,
                    *const middle = global_b + width, *const fine = middle + width;
    enlarge_row<1>(layers.local.a, y, width, local_a);
    enlarge_row<1>(layers.local.b, y, width, local_b);
    enlarge_row<3>(layers.global.a, y, width, global_a);
    enlarge_row<3>(layers.global.b, y, width, global_b);
    enlarge_row<3>(layers.middle_gain, y, width, middle);
    enlarge_row<3>(layers.fine_gain, y, width, fine);

    std::vector<uint8_t> planes(3 * width);
    std::vector<int16_t> gains(width);
    uint8_t *const near = planes.data(), *const far = near + width, *const level = far + width;
    int16_t* const gain = gains.data();
    for (int x = 0; x < width; ++x) near[x] = on_line(local_a[x], local_b[x], row[x]);
    for (int x = 0; x < width; ++x) far[x] = on_line(global_a[x], global_b[x], near[x]);
    for (int x = 0; x < width; ++x) {
        level[x] = curve.level[far[x]];
        gain[x] = curve.gain[far[x]];
    }
    for (int x = 0; x < width; ++x) {
        const int16_t middle_detail = rounded<12>((near[x] - far[x]) * gain[x]),
                      fine_detail = rounded<12>((row[x] - near[x]) * gain[x]);
        const int base = std::clamp(level[x] + rounded<13>(middle_detail * middle[x]), 0, 255);
        row[x] = std::clamp(base + rounded<13>(fine_detail * fine[x]), 0, 255);
    }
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
    std::vector<int16_t> gains(count);
    int16_t* const gain = gains.data();
    for (int x = 0; x < count; ++x) {
        const int ratio = round_to_int(after[2 * x] * 4096.0f / std::max<int>(before[2 * x], 1));
        gain[x] = std::min(rounded<12>((std::min(ratio, 65535) + rest) * share), 32767);
    }
    const auto follow = [](uint8_t colour, int16_t by) -> uint8_t {
        const int16_t distance = colour - 128;
        return std::clamp(rounded<12>(distance * by), -128, 127) + 128;
    };
    for (int x = 0; x < count; ++x) {
        chroma[2 * x] = follow(chroma[2 * x], gain[x]);
        chroma[2 * x + 1] = follow(chroma[2 * x + 1], gain[x]);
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
            may_throw(enhance_row)(layers, curve, y, picture.luma.row(y), width);
        if (pair < picture.chroma.height)
            may_throw(saturate)(settings.chroma_sat, before.data(), row, picture.chroma.row(pair),
                                picture.chroma.width / 2);
    });
}
