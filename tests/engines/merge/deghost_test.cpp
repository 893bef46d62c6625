#include "engines/merge/deghost.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <random>

#include "core/blocks.h"
#include "engines/merge/ghost_map.clh"
#include "engines/merge/ghost_map.h"
#include "scenes/picture.h"
#include "tests/support/same_samples.h"

namespace {
constexpr Arithmetic both[] = {Arithmetic::single_precision, Arithmetic::whole_numbers};

constexpr int many = 1000000;   // pixels

// By histograms that all colours share
DeghostParams params(bool darker, const Histogram& reference, const Histogram& frame,
                     std::optional<Colour> white = {}, int pixels = many) {
    const Distribution r = ko_qv_histogram_cdf(reference, 28), f = ko_qv_histogram_cdf(frame, 28);
    return {DeghostSettings(darker, 145, 145), {r, r, r}, {f, f, f}, pixels, white};
}
DeghostParams params(bool darker, std::optional<Colour> white = {}) {
    Histogram even;
    even.fill(100);
    return params(darker, even, even, white);
}

TEST(Deghost, TuningChoosesABand) {
    const struct {
        bool darker;
        int tuning;
        int luma_low, luma_high, luma_erosion, range_low, chroma_low, chroma_high, chroma_erosion, dilation;
    } cases[] = {
        {false, 0, 0, 5, 16, 0, 0, 5, 16, 150},        {false, 50, 5, 12, 30, 0, 2, 8, 40, 150},
        {false, 149, 5, 17, 40, 3, 5, 10, 64, 150},    {false, 199, 5, 17, 64, 5, 5, 15, 64, 150},
        {false, 249, 10, 20, 64, 10, 10, 30, 64, 150}, {false, 250, 5, 17, 40, 3, 5, 10, 64, 0},
        {true, 49, 0, 5, 16, 0, 0, 5, 16, 150},        {true, 99, 2, 8, 20, 0, 2, 8, 20, 150},
        {true, 145, 5, 12, 20, 0, 5, 10, 30, 150},     {true, 240, 5, 12, 20, 0, 5, 12, 30, 150},
        {true, 255, 5, 12, 20, 0, 5, 10, 30, 0},
    };
    for (const auto& c : cases) {
        const DeghostSettings s(c.darker, c.tuning, c.tuning);
        SCOPED_TRACE(testing::Message() << c.darker << " " << c.tuning);
        EXPECT_EQ(s.luma.low, c.luma_low);
        EXPECT_EQ(s.luma.high, c.luma_high);
        EXPECT_EQ(s.luma_erosion_gain, c.luma_erosion);
        EXPECT_EQ(s.range_low, c.range_low);
        EXPECT_EQ(s.chroma.low, c.chroma_low);
        EXPECT_EQ(s.chroma.high, c.chroma_high);
        EXPECT_EQ(s.chroma_erosion_gain, c.chroma_erosion);
        EXPECT_EQ(s.luma_dilation_gain, c.dilation);
        EXPECT_EQ(s.chroma_dilation_gain, c.dilation);
    }
}

TEST(Deghost, TablesFollowTheHistograms) {
    // The frame is half as bright: 255 is 128 there.
    Histogram reference, frame{};
    reference.fill(10);
    for (int i = 0; i < 128; ++i) frame[i] = 20;
    const DeghostParams dark = params(true, reference, frame);
    EXPECT_EQ(dark.tables.match[0][101], 50);
    EXPECT_EQ(dark.tables.match[2][200], 100);
    EXPECT_EQ(dark.tables.match[1][255], dark.tables.match[1][250]);
    EXPECT_EQ(dark.tables.mapped_range[0].low, 0);
    EXPECT_EQ(dark.tables.mapped_range[0].high, 115);
    EXPECT_EQ(dark.tables.luma_ramp[4], 0);
    EXPECT_EQ(dark.tables.luma_ramp[5], 0);
    EXPECT_EQ(dark.tables.luma_ramp[8], 109);   // 3 * 4662 / 128
    EXPECT_EQ(dark.tables.luma_ramp[12], 255);
}

// Hardly any pixels are that dark, and the frame shows them far brighter than its other levels tell.
TEST(Deghost, TheDarkestShadowsMatchABrighterFrame) {
    Histogram reference{}, frame{};
    const auto add = [&](int level, int count) { reference[level] += count, frame[40 + 2 * level] += count; };
    for (int level = 10; level < 20; ++level) add(level, 1);
    for (int level = 50; level < 100; ++level) add(level, 100);
    const DeghostParams bright = params(false, reference, frame);
    const ByteTable& match = bright.tables.match[0];
    for (int level = 11; level < 20; ++level) EXPECT_NEAR(match[level], 40 + 2 * level, 2) << level;
}

// An even wall has two levels in the reference, and one in the frame, which has none between it and black.
TEST(Deghost, LevelsMatchThoseThatTheFrameHas) {
    Histogram reference{}, frame{};
    reference[38] = 40, reference[39] = 56, reference[255] = 4;
    frame[16] = 96, frame[128] = 4;
    const DeghostParams dark = params(true, reference, frame);
    for (const int level : {38, 39}) EXPECT_EQ(dark.tables.match[0][level], 16) << level;
}

// Somebody in a white shirt passes, and what rests is darker, but for a lamp. Were white to match the lamp in
// the darker frame, the shirt would shine up to a ragged edge.
TEST(Deghost, WhiteThatMovesMatchesAlmostWhite) {
    for (const int lamp : {0, 1, 100}) {
        Histogram reference{}, frame{};
        for (int level = 20; level < 200; ++level) reference[level] = 1000, frame[level / 2] += 1000;
        reference[255] = frame[255] = lamp;
        const DeghostParams dark = params(true, reference, frame);
        const ByteTable& match = dark.tables.match[0];
        for (int level = 250; level < 256; ++level) EXPECT_NEAR(match[level], match[249], 4) << lamp;
    }
}

// A lit sign at night has sharp edges, so that hardly any pixels are almost white, or none. The darker frame
// shows it far brighter than its other levels tell, and keeps it white.
TEST(Deghost, ALitSignStaysWhite) {
    for (const int almost_white : {0, 10}) {
        Histogram reference{}, frame{};
        for (int level = 20; level < 200; ++level) reference[level] = 1000, frame[level / 2] += 1000;
        reference[245] = almost_white, reference[255] = 1000;
        frame[240] = almost_white + 1000;
        const ByteTable match = params(true, reference, frame).tables.match[0];
        for (int level = 250; level < 256; ++level)
            EXPECT_EQ(match[level], 240) << almost_white << " " << level;
    }
}

// In a small picture, single pixels between a dark ground and a white sky are edges. The darker frame shows
// them nearly as bright, but the ground outside at half the brightness, as all else.
TEST(Deghost, SinglePixelsTellNothing) {
    Histogram reference{}, frame{};
    for (int level = 10; level < 200; ++level) reference[level] = 20, frame[level / 2] += 20;
    for (int level = 200; level < 250; level += 10) reference[level] = frame[level - 20] = 1;
    reference[255] = frame[255] = 1000;
    const ByteTable match = params(true, reference, frame, {}, 4805).tables.match[0];
    for (const int level : {200, 215, 230}) EXPECT_NEAR(match[level], level / 2, 12) << level;
}

// The lens is covered, and the small postviews show no noise. Were that of the frames to match white, black
// would get white blotches.
TEST(Deghost, NoiseInTheDarkStaysDark) {
    const Histogram black{many};
    for (const bool darker : {true, false})
        EXPECT_LE(params(darker, black, black).tables.match[0][2], 2) << darker;
}

// If it did, somebody's white clothes would turn as bright as the lamp.
TEST(Deghost, ALampInASmallPictureDoesNotTellWhatWhiteMatches) {
    Histogram reference{}, frame{};
    for (int level = 10; level < 200; ++level) reference[level] = 20, frame[level / 2] += 20;
    reference[250] = frame[200] = 3;
    const ByteTable match = params(true, reference, frame, {}, 3803).tables.match[0];
    for (int level = 250; level < 256; ++level) EXPECT_NEAR(match[level], 125, 4) << level;
}

// How many pixels more each level gets depends on how many were counted.
TEST(Deghost, PixelsThatMovedDoNotCountUnlessAllDid) {
    constexpr ZelSize size{40, 20};
    Nv12Image reference = flat(size, 128), frame = flat(size, 128);
    reference.luma = picture_of<uint8_t>(size, [](int, int) { return 100; });
    for (const auto& [moved, counted] : {std::pair{0, 800}, {16, 480}, {40, 800}}) {
        frame.luma = picture_of<uint8_t>(size, [moved = moved](int x, int) { return x < moved ? 200 : 100; });
        EXPECT_EQ(scene_at_rest(reference, frame, params(true)).pixels, counted) << moved << " columns moved";
    }
}

// Postviews may have any size. In the smallest, the few pixels more outnumber its own.
TEST(Deghost, LevelsMatchInAPostviewOfFourPixels) {
    Histogram reference{}, frame{};
    reference[100] = frame[50] = 4;
    const ByteTable match = params(true, reference, frame, {}, 4).tables.match[0];
    for (const int level : {20, 100, 200}) EXPECT_NEAR(match[level], level / 2, 2) << level;
}

// The ground is red, and only a lamp is white in blue: that tells nothing of white things that move. Else,
// noise would give them coloured speckles.
TEST(Deghost, WhiteThatMovesHasNoColourOfLamps) {
    RgbDistributions reference, frame;
    for (const int channel : {0, 1, 2}) {
        Histogram r{}, f{};
        for (int level = 20; level < (channel ? 150 : 254); ++level) r[level] = 1000, f[level / 2] += 1000;
        r[250] += 100, f[240] += 100;
        r[255] = f[255] = 100;
        reference[channel] = ko_qv_histogram_cdf(r, 28), frame[channel] = ko_qv_histogram_cdf(f, 28);
    }
    const DeghostParams dark(DeghostSettings(true, 145, 145), reference, frame, many);
    for (int level = 250; level < 256; ++level)
        EXPECT_NEAR(dark.tables.match[2][level], dark.tables.match[0][level], 4) << level;
}

// The reference cuts off the sky's green and blue (210, 255, 255), the darker frame nothing (100, 160, 240).
// Were blue to match as little as green, the sky would count as a ghost, and turn green.
TEST(Deghost, ABlueSkyAboveSnowStaysBlue) {
    constexpr ZelSize size{64, 64};
    const auto picture = [&](int snow, int luma, int u, int v) {
        Nv12Image made(size);
        made.luma = picture_of<uint8_t>(size, [&](int, int y) { return y < 24 ? luma : snow; });
        made.chroma = picture_of<uint8_t>({64, 32}, [&](int x, int y) {
            return y >= 12 ? 128 : x % 2 ? v : u;
        });
        return made;
    };
    const Nv12Image reference = picture(255, 242, 136, 106), seen = picture(210, 151, 178, 91);
    const DeghostParams dark(DeghostSettings(true, 145, 145), ko_qv_calc_deghost_rgb_cdf(reference),
                             ko_qv_calc_deghost_rgb_cdf(seen), size.width * size.height);
    for (const Arithmetic arithmetic : both) {
        const Nv12Image frame = picture(210, 151, 178, 91);
        ko_qv_deghost_host(reference, dark, arithmetic, frame);
        EXPECT_TRUE(same_samples(frame.luma, seen.luma));
        EXPECT_TRUE(same_samples(frame.chroma, seen.chroma));
    }
}

TEST(Deghost, WhiteHasNoColourWhereThereIsNone) {
    const ZelSize size{8, 8};   // small enough for a hundredth of it to be less than a pixel
    Nv12Image grey(size);
    grey.luma = picture_of<uint8_t>(size, [](int, int) { return 100; });
    grey.chroma = picture_of<uint8_t>({8, 4}, [](int, int) { return 128; });
    EXPECT_FALSE(scene_at_rest(grey, grey, params(true)).white);
}

TEST(Deghost, TablesAloneGiveWhatMovedItsColour) {
    // A white sky above water that is white in blue alone
    constexpr ZelSize size{64, 64};
    constexpr Colour sky{255, 255, 255}, water{231, 250, 255}, white{150, 180, 220};
    const auto picture = [&](int sky_luma, int water_luma) {
        Nv12Image made(size);
        made.luma = picture_of<uint8_t>(size, [&](int, int y) { return y < 32 ? sky_luma : water_luma; });
        made.chroma = picture_of<uint8_t>({64, 32}, [](int x, int y) {
            return y < 16 ? 128 : x % 2 ? 118 : 134;
        });
        return made;
    };
    const Nv12Image reference = picture(255, 245);
    const DeghostParams known = params(true, white);
    const DeghostParams water_moved = by_tables_alone(known, reference, picture(255, 0)),
                        sky_moved = by_tables_alone(known, reference, picture(0, 245));
    for (int c = 0; c < 3; ++c) {
        EXPECT_NEAR(water_moved.tables.match[c][water[c]], known.tables.match[c][water[c]], 8) << c;
        EXPECT_NEAR(sky_moved.tables.match[c][sky[c]], white[c], 8) << c;
    }
}

// One 2x2 block by the definition, whose reference was matched
void compare_block(const int (&frame)[3][4], const int (&reference)[3][4], const DeghostParams& p,
                   Arithmetic arithmetic, int (&weights)[3]) {
    float difference[3], darker = 0, brighter = 0;   // than the reference tells
    bool above[3], below[3], has_white = false, is_lamp = false, is_cut_off = false;
    for (int c = 0; c < 3; ++c) {
        float seen = 0, matched = 0;
        for (int i = 0; i < 4; ++i) seen += frame[c][i], matched += reference[c][i];
        seen = std::nearbyint(seen / 4), matched = std::nearbyint(matched / 4);
        if (p.settings.use_exclusion_mask)
            matched = std::min(matched, std::floor(p.tables.match[c][234] * 255 / 234.0f));
        above[c] = seen >= p.tables.mapped_range[c].low || matched >= p.tables.mapped_range[c].low;
        below[c] = seen < p.tables.mapped_range[c].high || matched < p.tables.mapped_range[c].high;
        const float size = std::abs(matched - seen), sign = matched < seen ? -1 : 1;
        const float margin = std::floor(std::max(p.tables.match[c][24] - matched, 0.0f) / 4);
        difference[c] = above[c] && below[c] ? sign * std::max(size - margin, 0.0f) : 0;
        has_white = has_white || !below[c];
        is_lamp = is_lamp || (!below[c] && seen >= p.tables.lamp);
        is_cut_off = is_cut_off || (!below[c] && seen >= 250);
        darker = std::max(darker, difference[c]), brighter = std::max(brighter, -difference[c]);
    }
    const bool apart = p.settings.use_exclusion_mask && has_white;
    const float most_darker = is_lamp ? 120 : 52;
    const float most_brighter = is_cut_off ? 120 : p.tables.brighter;
    const float beside_white =
        std::max(darker > brighter ? darker - most_darker : brighter - most_brighter, 0.0f);
    if (apart) std::fill_n(difference, 3, beside_white);
    const float r = difference[0], g = difference[1], b = difference[2];
    const auto size = [](float v) { return std::min(std::abs(int(std::nearbyint(v))), 255); };
    if (arithmetic == Arithmetic::whole_numbers) {
        const auto twelve_bits = [&](int of_r, int of_g, int of_b) {
            return size((of_r * r + of_g * g + of_b * b) / 4096);
        };
        weights[0] = p.tables.luma_ramp[twelve_bits(1225, 2404, 467)];
        weights[1] =
            p.tables.chroma_ramp[std::max(twelve_bits(-691, -1357, 2048), twelve_bits(2048, -1715, -333))];
    } else {
        weights[0] = p.tables.luma_ramp[size(0.299f * r + 0.587f * g + 0.114f * b)];
        weights[1] = p.tables.chroma_ramp[std::max(size(-0.168736f * r - 0.331264f * g + 0.5f * b),
                                                   size(0.5f * r - 0.418688f * g - 0.081312f * b))];
    }
    weights[2] = (apart ? beside_white != 0 : above[1] && below[1]) ? 255 : 0;
}

TEST(Deghost, BlocksAreComparedByTheFormula) {
    std::mt19937 random(1);
    for (const bool darker : {false, true})
        for (int round = 0; round < 400; ++round) {
            const Arithmetic arithmetic = both[round % 2];
            const Colour white{200, 210, 220};
            const bool knows_white = darker && round % 4 < 2;
            DeghostParams p = params(darker, knows_white ? std::optional(white) : std::nullopt);
            p.tables.mapped_range[1].low = random() % 256;
            uint8_t frame[3][4][samples_at_once], reference[3][4][samples_at_once];
            const int base = random() % 256, spread = random() % 160 + 1;
            for (int c = 0; c < 3; ++c)
                for (int pixel = 0; pixel < 4; ++pixel)
                    for (int i = 0; i < samples_at_once; ++i) {
                        frame[c][pixel][i] = std::min<int>(base + random() % spread, 255);
                        reference[c][pixel][i] = std::min<int>(base + random() % spread, 255);
                    }
            uint8_t matched[3][4][samples_at_once], luma[samples_at_once], chroma[samples_at_once],
                comparable[samples_at_once];
            int16_t differences[3][samples_at_once];
            std::copy_n(reference[0][0], sizeof reference, matched[0][0]);
            match(&p.tables, matched);
            find_differences(frame, matched, &p.tables, differences, comparable);
            weigh_differences(differences, &p.tables, arithmetic, luma, chroma);
            for (int i = 0; i < samples_at_once; ++i) {
                int f[3][4], r[3][4], expected[3];
                for (int pixel = 0; pixel < 4; ++pixel) {
                    const auto level = [&](int c) { return reference[c][pixel][i]; };
                    const int least = std::min({level(0), level(1), level(2)});
                    const double share = knows_white ? std::clamp((least - 234) / 16.0, 0.0, 1.0) : 0;
                    for (int c = 0; c < 3; ++c) {
                        f[c][pixel] = frame[c][pixel][i], r[c][pixel] = matched[c][pixel][i];
                        const int code = p.tables.match[c][level(c)];
                        ASSERT_EQ(r[c][pixel], std::nearbyint(code + (white[c] - code) * share));
                    }
                }
                compare_block(f, r, p, arithmetic, expected);
                const auto where = [&] {
                    return testing::Message() << "round " << round << (darker ? ", darker" : ", brighter")
                                              << " than the reference, block " << i;
                };
                ASSERT_EQ(luma[i], expected[0]) << where();
                ASSERT_EQ(chroma[i], expected[1]) << where();
                ASSERT_EQ(comparable[i], expected[2]) << where();
            }
        }
}

TEST(Deghost, BoxesHaveRoundedMeansAndGains) {
    const struct {
        int radius, gain;
        bool inverted;
    } cases[] = {{1, 20, true}, {1, 64, true},  {4, 150, false},
                 {4, 0, false}, {4, 16, false}, {2, 22, false}};
    for (const ZelSize size : {ZelSize{1, 1}, {3, 40}, {17, 5}, {70, 33}}) {
        std::mt19937 random(2);
        const Image<uint8_t> src =
            picture_of<uint8_t>(size, [&](int, int) { return random() % 3 ? 0 : random(); });
        Image<uint8_t> out(size);
        for (const auto& [radius, gain, inverted] : cases) {
            for (const Arithmetic arithmetic : both) {
                box_with_gain(src, radius, gain, inverted, arithmetic, out);
                const int area = (2 * radius + 1) * (2 * radius + 1);
                const double power = std::exp2(std::floor(std::log2(area)));
                const auto filtered = [&, radius = radius, gain = gain, inverted = inverted](int x, int y) {
                    double sum = 0;
                    for (int j = -radius; j <= radius; ++j)
                        for (int i = -radius; i <= radius; ++i) {
                            const int sample = src->row(
                                std::clamp(y + j, 0, size.height - 1))[std::clamp(x + i, 0, size.width - 1)];
                            sum += inverted ? 255 - sample : sample;
                        }
                    const double result =
                        arithmetic == Arithmetic::whole_numbers
                            ? std::nearbyint(sum / power) * std::floor(gain * 64 * power / area) / 1024
                            : std::round(sum / area) * gain / 16;
                    const double limited = std::min(std::nearbyint(result), 255.0);
                    return static_cast<uint8_t>(inverted ? 255 - limited : limited);
                };
                EXPECT_TRUE(same_samples(out, picture_of<uint8_t>(size, filtered)))
                    << size.width << " " << radius << " " << gain << " " << static_cast<int>(arithmetic);
            }
        }
    }
}

TEST(Deghost, GhostsAreReplacedByTheFormula) {
    DeghostTables tables{};   // leave the reference as it is
    for (ByteTable& levels : tables.match) std::iota(levels.begin(), levels.end(), 0);
    tables.white_start = 255;
    const auto share = [](int a, int b) { return int(std::nearbyint(a * b / 256.0)); };
    const auto blend = [&](int frame, int matched, int weight) {
        return std::clamp(frame + share(matched, weight) - share(frame, weight), 0, 255);
    };
    for (int width = 2; width < 70; ++width) {
        std::mt19937 random(width);
        const auto noise = [&](int, int) { return static_cast<uint8_t>(random()); };
        const ZelSize size{width, 5}, half{(width + 1) / 2, 3};
        Nv12Image frame(size), reference(size), matched(size);
        frame.luma = picture_of<uint8_t>(size, noise), reference.luma = picture_of<uint8_t>(size, noise);
        frame.chroma = picture_of<uint8_t>({width / 2 * 2, 2}, noise);
        reference.chroma = picture_of<uint8_t>({width / 2 * 2, 2}, noise);
        for_samples(half, [&](int first, int row) {   // as it returns from red, green and blue
            uint8_t rgb[3][4][samples_at_once];
            YuvBlocks blocks;
            load_rgb(const_nv12(reference), single_precision, first, row, rgb);
            to_yuv(rgb, single_precision, &blocks);
            store_blocks(&blocks, mutable_nv12(matched), first, row);
        });
        const Image<uint8_t> luma = picture_of<uint8_t>(half, noise),
                             chroma = picture_of<uint8_t>(half, noise);
        const auto weight = [&](int x, int y) {
            const auto at = [&](int i, int j) {
                return luma->row(std::min(j, half.height - 1))[std::min(i, half.width - 1)];
            };
            const int i = x / 2, j = y / 2;
            return int(std::nearbyint(
                (at(i, j) + at(i + x % 2, j) + at(i, j + y % 2) + at(i + x % 2, j + y % 2)) / 4.0));
        };
        const Image<uint8_t> expected = picture_of<uint8_t>(size, [&](int x, int y) {
            return blend(frame.luma->row(y)[x], matched.luma->row(y)[x], weight(x, y));
        });
        const Image<uint8_t> colours = picture_of<uint8_t>({width / 2 * 2, 2}, [&](int x, int y) {
            return blend(frame.chroma->row(y)[x], matched.chroma->row(y)[x], chroma->row(y)[x / 2]);
        });
        const std::vector<int> all_seen = seen_blocks(no_motion, size);
        for_samples(half, [&](int first, int row) {
            replace_ghosts({const_nv12(reference), &tables, single_precision},
                           {luma->data, chroma->data, nullptr, shape_of<uint8_t>(luma)}, all_seen.data(),
                           mutable_nv12(frame), first, row);
        });
        EXPECT_TRUE(same_samples(frame.luma, expected)) << width;
        EXPECT_TRUE(same_samples(frame.chroma, colours)) << width;
    }
}

// The darker a wall is, the less of its texture the reference shows. The frame is four times as bright and
// keeps its own, but not somebody who moved, and differs little more.
TEST(Deghost, ABrighterFrameKeepsTheTextureOfShadows) {
    constexpr ZelSize size{320, 96};
    constexpr int shown = 6, matched = 27, texture = 22, somebody = 65;
    Histogram of_reference{}, of_frame;
    std::fill_n(of_reference.begin(), 64, 40);
    of_frame.fill(10);
    const DeghostParams bright = params(false, of_reference, of_frame);
    const auto wall = [](int x) { return matched + (x / 8 % 2 ? texture : -texture); };
    Nv12Image reference = flat(size, 128), frame = flat(size, 128);
    reference.luma = picture_of<uint8_t>(size, [](int, int) { return shown; });
    for (const Arithmetic arithmetic : both) {
        frame.luma = picture_of<uint8_t>(size, [&](int x, int) { return x < 60 ? somebody : wall(x); });
        ko_qv_deghost_host(reference, bright, arithmetic, frame);
        for (int x = 0; x < 40; ++x) EXPECT_NEAR(frame.luma->row(48)[x], matched, 2) << x;
        for (int x = 120; x < size.width; ++x) EXPECT_EQ(frame.luma->row(48)[x], wall(x)) << x;
    }
}

// Each level of a lamp's glow has few pixels. A darker frame shows that glow brighter than the proportion of
// all other levels tells, and keeps it.
TEST(Deghost, ADarkerFrameKeepsTheGlowOfLamps) {
    constexpr int wall = 180, glow = 220;
    const auto darker = [](int level) {
        return level < wall ? level / 2 : wall / 2 + static_cast<int>(1.6 * (level - wall));
    };
    Histogram of_reference{}, of_frame{};
    for (int level = 0; level < 250; ++level) {
        of_reference[level] = level < wall ? 100 : 10;
        of_frame[darker(level)] += of_reference[level];
    }
    const DeghostParams dark = params(true, of_reference, of_frame);
    constexpr ZelSize size{96, 96};
    Nv12Image reference = flat(size, 128), frame = flat(size, 128);
    reference.luma = picture_of<uint8_t>(size, [](int, int) { return glow; });
    for (const Arithmetic arithmetic : both) {
        frame.luma = picture_of<uint8_t>(size, [&](int, int) { return darker(glow); });
        ko_qv_deghost_host(reference, dark, arithmetic, frame);
        EXPECT_NEAR(frame.luma->row(48)[48], darker(glow), 1);
    }
}

TEST(Deghost, WhatMovedAtTheEdgeIsGoneFromTheFirstRow) {
    constexpr ZelSize size{200, 120};
    const Nv12Image reference = flat(size, 128);
    for (const Arithmetic arithmetic : both) {
        const Nv12Image frame = flat(size, 128);
        for (int y = 0; y < 30; ++y) std::fill_n(frame.luma->row(y) + 80, 40, 200);
        ko_qv_deghost_host(reference, params(false), arithmetic, frame);
        for (int y = 0; y < 20; ++y) EXPECT_NEAR(frame.luma->row(y)[100], 128, 2) << y;
    }
}
}
