// How an exposure is deghosted: strengths by tuning, and tables from what the frames' histograms tell.
#pragma once
#include <optional>

#include "core/histogram.h"
#include "engines/merge/deghost_tables.clh"
#include "engines/registration/motion.h"

struct DeghostSettings {
    DeghostSettings() = default;   // to be filled from tables
    // Defaults, and what the tuning makes of them (0 to 255; from 250 on, luma or chroma has no ghosts)
    DeghostSettings(bool darker_than_reference, int luma_threshold, int chroma_threshold);

    // Differences up to `low` are noise, from `high` on motion.
    struct Thresholds {
        uint8_t low, high;
        int slope() const;                          // of the weights between them, in 128ths
        std::array<uint8_t, 256> weights() const;   // of differences
    } luma, chroma;
    // Gains of ghost maps count in sixteenths.
    uint8_t luma_erosion_gain, chroma_erosion_gain;
    uint8_t luma_dilation_gain = 150, chroma_dilation_gain = 150;
    uint8_t range_low, range_high;   // levels of both frames that can be compared, in every channel
    // Where one channel is white, the others speak for it, and pixels that can't be compared, by the map
    // `comparable`, aren't taken from the reference.
    bool use_exclusion_mask;
    int top_ramp_length;   // levels at the top whose matches lead to that of white
};

// Of red, green and blue, with 28 bits.
using RgbDistributions = std::array<Distribution, 3>;
RgbDistributions ko_qv_calc_deghost_rgb_cdf(Nv12<const uint8_t> picture);

using Colour = std::array<uint8_t, 3>;

struct DeghostParams;

// What the reference and a frame show where nothing moved. Somebody who covers a cloud in one of them would
// make all levels match wrongly. So levels are matched twice: by all pixels, which shows where that is, and
// then by the others alone.
struct SceneAtRest {
    RgbDistributions reference, frame;
    int pixels;                    // that were counted
    std::optional<Colour> white;   // what the frame shows where the reference is white in all channels
};
SceneAtRest scene_at_rest(Nv12<const uint8_t> reference, Nv12<const uint8_t> frame,
                          const DeghostParams& first_match);

// `low` and `high` are levels of the frame; `match` leads to these from levels of the reference.
GhostRange ghost_range(const ByteTable& match, uint8_t low, uint8_t high);

struct DeghostParams {
    DeghostParams() = default;   // to be filled from tables
    // The distributions are of so many `pixels`. `motion` is the one that was undone; beyond the frame's
    // border, nothing is known of it.
    DeghostParams(const DeghostSettings& settings, const RgbDistributions& reference,
                  const RgbDistributions& frame, int pixels, const std::optional<Colour>& white = {},
                  const Motion& motion = no_motion);

    DeghostSettings settings;
    Motion motion;
    int first_white;   // from this level of the reference on, samples may be cut off
    DeghostTables tables;
};
// Tells how much a frame may differ where a channel is white.
void allow_beside_white(DeghostTables& tables, bool much_is_white);

// For targets that match each channel by its table alone, whatever the others show: puts the transition to
// white into the tables. Each level becomes as white as the pixels that have it are on average. Those that
// moved count most, as they are the ones that are replaced. Otherwise, a white sky would tell how blue
// matches, and moving water that is white in blue alone would turn cyan.
DeghostParams by_tables_alone(DeghostParams params, Nv12<const uint8_t> reference, Nv12<const uint8_t> frame);
