// How an exposure is deghosted: strengths by tuning, and tables from what the frames' histograms tell.
#pragma once
#include "core/histogram.h"

struct DeghostSettings {
    // Defaults, and what the tuning makes of them (0 to 255; from 250 on the frame isn't deghosted)
    DeghostSettings(bool darker_than_reference, int luma_threshold, int chroma_threshold);

    // Differences up to `low` are noise, from `high` on motion.
    struct Thresholds {
        uint8_t low, high;
    } luma, chroma;
    // Of ghost maps, in sixteenths
    uint8_t luma_erosion_gain, chroma_erosion_gain;
    uint8_t luma_dilation_gain = 150, chroma_dilation_gain = 150;
    uint8_t range_low, range_high;   // levels of the reference that can be compared, in every channel
    bool joint_exclusion;            // a channel above its range excludes the pixel
    bool use_exclusion_mask;         // excluded pixels aren't taken from the reference
    int top_ramp_length;             // levels at the top whose matches lead to a common white
};

// For the channels red, green and blue. 28 bits
using RgbDistributions = std::array<Distribution, 3>;
RgbDistributions ko_qv_calc_deghost_rgb_cdf(Nv12<const uint8_t> picture);

struct DeghostParams {
    DeghostParams(const DeghostSettings& settings, const RgbDistributions& reference,
                  const RgbDistributions& frame);

    DeghostSettings settings;
    std::array<uint8_t, 256> match_lut[3];   // from levels of the reference to those of the frame
    struct Range {
        uint8_t low, high;   // in the frame's levels
    } mapped_range[3];
    std::array<uint8_t, 256> luma_ramp, chroma_ramp;   // from differences to weights
};
