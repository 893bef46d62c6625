#include "engines/merge/deghost_settings.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>
#include <vector>

#include "core/blocks.h"
#include "core/numbers.h"
#include "engines/merge/ghost_map.clh"

namespace {
constexpr int bands = 5;   // of 50 tuning steps; beyond them, the dilation gain is 0

struct Band {
    DeghostSettings::Thresholds thresholds;
    uint8_t erosion_gain;
};
constexpr Band luma_bands[2][bands] = {
    {{{0, 5}, 16}, {{5, 12}, 30}, {{5, 17}, 40}, {{5, 17}, 64}, {{10, 20}, 64}},
    {{{0, 5}, 16}, {{2, 8}, 20}, {{5, 12}, 20}, {{5, 12}, 20}, {{5, 12}, 20}}};
constexpr Band chroma_bands[2][bands] = {
    {{{0, 5}, 16}, {{2, 8}, 40}, {{5, 10}, 64}, {{5, 15}, 64}, {{10, 30}, 64}},
    {{{0, 5}, 16}, {{2, 8}, 20}, {{5, 10}, 30}, {{5, 12}, 30}, {{5, 12}, 30}}};
constexpr int range_low_of_brighter[bands] = {0, 0, 3, 5, 10};
constexpr int default_band = 2;
}

// From which level on samples may be cut off. Some cameras' white is darker: then many pixels have just that
// level, and hardly any are brighter.
static int find_first_white(const Distribution& green) {
    const int64_t all = green[255];
    const int most = std::lower_bound(green.begin(), green.end(), all - all / 1000) - green.begin();
    const bool is_dark_white = most >= 240 && most < cut_off && green[most] - green[most - 1] > all / 100;
    return is_dark_white ? most - (255 - cut_off) : cut_off;
}

DeghostSettings::DeghostSettings(bool darker, int luma_threshold, int chroma_threshold) {
    const bool no_luma = luma_threshold >= 50 * bands, no_chroma = chroma_threshold >= 50 * bands;
    const int luma_band = no_luma ? default_band : luma_threshold / 50,
              chroma_band = no_chroma ? default_band : chroma_threshold / 50;
    luma = luma_bands[darker][luma_band].thresholds;
    luma_erosion_gain = luma_bands[darker][luma_band].erosion_gain;
    chroma = chroma_bands[darker][chroma_band].thresholds;
    chroma_erosion_gain = chroma_bands[darker][chroma_band].erosion_gain;
    if (no_luma) luma_dilation_gain = 0;
    if (no_chroma) chroma_dilation_gain = 0;
    range_low = darker ? 0 : range_low_of_brighter[luma_band];
    range_high = darker ? 230 : 245;
    use_exclusion_mask = darker;
    top_ramp_length = darker ? 5 : 0;
}

using RgbHistograms = std::array<Histogram, 3>;

// Sums of what count(first, row, histograms) finds in all blocks of a picture
template <int kinds, class Count>
static std::array<RgbHistograms, kinds> count_blocks(Frame picture, const Count& count) {
    constexpr int band = 16;
    const ZelSize size = size_in_blocks(picture);
    std::vector<std::array<RgbHistograms, kinds>> parts((size.height + band - 1) / band);
    parallel_for_bands(size.height, band, [&](int begin, int end) {
        for (int y = begin; y < end; ++y)
            for_row(size.width, y, [&](int first, int row) { count(first, row, parts[begin / band]); });
    });
    std::array<RgbHistograms, kinds> sums{};
    for (const auto& part : parts)
        for (int kind = 0; kind < kinds; ++kind)
            for (int c = 0; c < 3; ++c)
                for (int level = 0; level < 256; ++level) sums[kind][c][level] += part[kind][c][level];
    return sums;
}

static RgbDistributions distributions(const RgbHistograms& histograms) {
    return {ko_qv_histogram_cdf(histograms[0], 28), ko_qv_histogram_cdf(histograms[1], 28),
            ko_qv_histogram_cdf(histograms[2], 28)};
}

RgbDistributions ko_qv_calc_deghost_rgb_cdf(Frame picture) {
    const auto [histograms] = count_blocks<1>(picture, [&](int first, int row, auto& counts) {
        uint8_t rgb[3][4][samples_at_once];
        load_rgb(const_nv12(picture), single_precision, first, row, rgb);
        const int count = min(samples_at_once, size_in_blocks(picture).width - first);
        for (int channel = 0; channel < 3; ++channel)
            for (int pixel = 0; pixel < 4; ++pixel)
                for (int i = 0; i < count; ++i) ++counts[0][channel][rgb[channel][pixel][i]];
    });
    return distributions(histograms);
}

static int64_t count_of(const RgbHistograms& histograms) {
    return std::accumulate(histograms[0].begin(), histograms[0].end(), int64_t{0});
}

// The medians, if more than so many pixels were counted
static std::optional<Colour> median_colour(const RgbHistograms& histograms, int64_t few) {
    const int64_t count = count_of(histograms);
    if (count <= few) return {};
    Colour medians;
    for (int c = 0; c < 3; ++c) {
        int level = 0;
        for (uint32_t up_to = histograms[c][0]; 2 * up_to < count; up_to += histograms[c][level]) ++level;
        medians[c] = level;
    }
    return medians;
}

// Marks the pixels of some blocks that differ from their match in any channel.
static void find_moved(const uint8_t (&reference)[3][4][samples_at_once],
                       const uint8_t (&frame)[3][4][samples_at_once], const DeghostParams& first_match,
                       uint8_t (&moved)[4][samples_at_once]) {
    constexpr int most = 32;   // levels; where somebody moved, the first match is up to 15 off
    // White samples are clipped: the frame may be brighter than their match, but hardly darker.
    constexpr int most_below_white = 16;
    uint8_t matched[4][samples_at_once];
    for (int c = 0; c < 3; ++c) {
        look_up(first_match.tables.match[c], reference[c][0], matched[0], 4 * samples_at_once);
        for (int pixel = 0; pixel < 4; ++pixel)
            for (int i = 0; i < samples_at_once; ++i) {
                const int16_t more = frame[c][pixel][i] - matched[pixel][i];
                const bool is_white = reference[c][pixel][i] >= first_match.first_white;
                moved[pixel][i] |=
                    (more < -(is_white ? most_below_white : most)) | ((more > most) & !is_white);
            }
    }
}

SceneAtRest scene_at_rest(Frame reference, Frame frame, const DeghostParams& first_match) {
    const ZelSize size = size_in_blocks(reference);
    const auto count = [&](int first, int row, auto& counts) {
        uint8_t shown[3][4][samples_at_once], seen[3][4][samples_at_once], moved[4][samples_at_once] = {};
        load_rgb(const_nv12(reference), single_precision, first, row, shown);
        load_rgb(const_nv12(frame), single_precision, first, row, seen);
        find_moved(shown, seen, first_match, moved);
        auto& [of_reference, of_frame, of_white] = counts;
        const int blocks = min(samples_at_once, size.width - first);
        for (int pixel = 0; pixel < 4; ++pixel)
            for (int i = 0; i < blocks; ++i) {
                if (moved[pixel][i]) continue;
                const auto level = [&](int c) { return shown[c][pixel][i]; };
                const bool is_white = std::min({level(0), level(1), level(2)}) >= first_match.first_white;
                for (int c = 0; c < 3; ++c) {
                    ++of_reference[c][level(c)];
                    ++of_frame[c][seen[c][pixel][i]];
                    if (is_white) ++of_white[c][seen[c][pixel][i]];
                }
            }
    };
    const auto [of_reference, of_frame, of_white] = count_blocks<3>(reference, count);
    const int64_t pixels = int64_t{4} * size.width * size.height;
    SceneAtRest scene{distributions(of_reference), distributions(of_frame),
                      static_cast<int>(count_of(of_reference)), median_colour(of_white, pixels / 100)};
    // If hardly anything rests, or only a white wall, the other levels are those of whoever moves. So all
    // pixels tell how levels match.
    if (count_of(of_reference) - count_of(of_white) <= pixels / 20)
        scene.reference = ko_qv_calc_deghost_rgb_cdf(reference),
        scene.frame = ko_qv_calc_deghost_rgb_cdf(frame), scene.pixels = pixels;
    return scene;
}

int DeghostSettings::Thresholds::slope() const { return static_cast<int>(255.0f / (high - low) * 128); }

std::array<uint8_t, 256> DeghostSettings::Thresholds::weights() const {
    std::array<uint8_t, 256> weights;
    for (int difference = 0; difference < 256; ++difference) {
        const int scaled = std::clamp(difference - low, 0, high - low) * slope();
        weights[difference] = difference >= high ? 255 : rounded<7>(scaled);
    }
    return weights;
}

// Matches each level of the reference with that of the frame which has the same share of darker pixels. Half
// of a level's own pixels count as darker.
static ByteTable match_middles(const Distribution& reference, const Distribution& frame) {
    ByteTable match;
    uint32_t darker = 0;
    for (int level = 0; level < 256; darker = reference[level++]) {
        const uint32_t middle = std::midpoint(darker, reference[level]);
        match[level] =
            std::min<int>(std::upper_bound(frame.begin(), frame.end(), middle) - frame.begin(), 255);
    }
    return match;
}

// Where hardly any pixel has a level, as in the darkest shadows, in a lamp's glow or between a dark ground
// and a bright sky, chance would tell what matches it. So levels are matched as though each had a few pixels
// more, for which the frame keeps the proportion of all others. White counts as one level: else, a lit sign
// with hardly any glow would match what is darker, and turn grey.
static ByteTable match_levels(Distribution reference, Distribution frame, int first_white, int pixels) {
    const ByteTable match = match_middles(reference, frame);
    double of_reference = 0, of_frame = 0;
    for (int level = 1; level < first_white && match[level] < 255; ++level) {   // White is cut off.
        const double count = reference[level] - reference[level - 1];
        of_reference += count * level;
        of_frame += count * match[level];
    }
    // If the reference has only black and white, all levels between them are noise, and match themselves.
    if (reference[0] == reference[first_white - 1]) of_reference = of_frame = 1;
    if (of_reference == 0) return match;
    for (int level = 0; level <= first_white; ++level) {
        // In small pictures, at least one, and five for white: else, the few pixels of a lamp would tell what
        // all white things that move match. In tiny ones, fewer, so that sums fit into 32 bits.
        const int least = level < first_white ? 1 : 5;
        const uint32_t few = (1 << 28) / std::clamp(pixels / least, 20, 50000);
        const int matched = std::min(static_cast<int>(level * of_frame / of_reference), 255);
        for (int i = level; i < 256; ++i) reference[i] += few;
        for (int i = matched; i < 256; ++i) frame[i] += few;
    }
    // A lit screen may have hardly any pixels of the first white level, and those few more would turn it
    // grey. So at least a small part of all white counts there.
    const uint32_t darker = reference[first_white - 1], some_white = darker + (reference[255] - darker) / 32;
    for (int level = first_white; level < 255; ++level)
        reference[level] = std::max(reference[level], some_white);
    return match_middles(reference, frame);
}

GhostRange ghost_range(const ByteTable& match, uint8_t low, uint8_t high) {
    constexpr int dark = 24, almost_white = 234;   // levels of the reference
    // White itself matches the median of all that the frame shows there. A level just below it tells the
    // least.
    const int white = std::min(match[almost_white] * 255 / almost_white, 255);
    return {low, high, match[dark], static_cast<uint8_t>(white)};
}

DeghostParams::DeghostParams(const DeghostSettings& s, const RgbDistributions& reference,
                             const RgbDistributions& frame, int pixels, const std::optional<Colour>& white,
                             const Motion& undone)
    : settings(s), motion(undone), first_white(find_first_white(reference[1])) {
    tables.white_start = white ? first_white - 16 : 255;
    allow_beside_white(tables, white.has_value());
    tables.use_exclusion_mask = settings.use_exclusion_mask;
    tables.luma_ramp = settings.luma.weights();
    tables.chroma_ramp = settings.chroma.weights();
    for (int channel = 0; channel < 3; ++channel) {
        ByteTable& match = tables.match[channel];
        match = match_levels(reference[channel], frame[channel], first_white, pixels);
        tables.mapped_range[channel] =
            ghost_range(match, std::max(match[settings.range_low], settings.range_low),
                        std::min(match[settings.range_high], settings.range_high));
        tables.white[channel] = white ? (*white)[channel] : 0;
    }
    if (!settings.top_ramp_length) return;
    const int length = settings.top_ramp_length, start = first_white;
    // The channel that is white most often tells what white matches: others may be so in a lamp alone, or in
    // whoever moves, and would match too much. Only one that is white in much of the picture may match more,
    // as does the blue of a clear sky above snow.
    const auto is_whiter = [&](int a, int b) { return reference[a][start - 1] < reference[b][start - 1]; };
    const int common_top = tables.match[std::min({0, 1, 2}, is_whiter)][start];
    for (int c = 0; c < 3; ++c) {
        ByteTable& levels = tables.match[c];
        const bool is_often_white = reference[c][255] - reference[c][start - 1] > reference[c][255] / 10;
        const int top = is_often_white ? std::max<int>(levels[start], common_top) : common_top;
        levels[start] = std::min<int>(levels[start], top);
        const float step = (top - levels[start]) / static_cast<float>(length);
        for (int level = start + 1; level < 256; ++level)
            levels[level] = static_cast<uint8_t>(top - step * std::max(start + length - level, 0));
    }
}

void allow_beside_white(DeghostTables& tables, bool much_is_white) {
    // Where hardly any pixels of the reference are white, most of them show lamps. So each channel that is
    // white in both frames may be a lamp's.
    tables.lamp = much_is_white ? cut_off : 0;
    // Where much is white, the match of bright levels is less exact.
    tables.brighter = much_is_white ? 64 : 40;
}

DeghostParams by_tables_alone(DeghostParams params, Frame reference, Frame frame) {
    DeghostTables& tables = params.tables;
    const int white_start = std::exchange(tables.white_start, 255);
    if (white_start == 255) return params;
    const ZelSize size = size_in_blocks(reference);
    const int step = 1 + size.height / 128;   // A hundred rows tell enough.
    const auto count = [&](int first, int row, auto& counts) {
        if (row % step) return;
        uint8_t shown[3][4][samples_at_once], seen[3][4][samples_at_once];
        uint8_t moved[4][samples_at_once] = {}, share[4][samples_at_once];
        load_rgb(const_nv12(reference), whole_numbers, first, row, shown);
        uint8_t brightest = 0;
        for (const auto& channel : shown)
            for (const auto& pixels : channel)
                for (const uint8_t level : pixels) brightest = max(brightest, level);
        if (brightest < white_start) return;   // Darker levels keep their match.
        load_rgb(const_nv12(frame), whole_numbers, first, row, seen);
        find_moved(shown, seen, params, moved);
        find_white(shown, white_start, share);
        auto& [pixels, whiteness] = counts;
        const int blocks = min(samples_at_once, size.width - first);
        for (int c = 0; c < 3; ++c)
            for (int pixel = 0; pixel < 4; ++pixel)
                for (int i = 0; i < blocks; ++i) {
                    const int weight = moved[pixel][i] ? 16 : 1, level = shown[c][pixel][i];
                    pixels[c][level] += weight;
                    whiteness[c][level] += weight * share[pixel][i];
                }
    };
    const auto [pixels, whiteness] = count_blocks<2>(reference, count);
    for (int c = 0; c < 3; ++c)
        for (int level = white_start; level < 256; ++level) {
            if (!pixels[c][level]) continue;
            uint8_t& match = tables.match[c][level];
            const double share = whiteness[c][level] / (16.0 * pixels[c][level]);
            match += std::lround((tables.white[c] - match) * share);
        }
    return params;
}
