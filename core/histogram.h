// How often each of the 256 levels appears, and how they are distributed.
#pragma once
#include <array>
#include <span>

#include "core/view.h"

using Histogram = std::array<uint32_t, 256>;
Histogram ko_qv_compute_histogram(Plane<const uint8_t> plane);

// The share of samples up to each level, of 2^bits - 1
using Distribution = std::array<uint32_t, 256>;
Distribution ko_qv_histogram_cdf(const Histogram& histogram, int bits);
// The same for any number of levels, in place
void make_shares(std::span<uint32_t> counts, int bits);

// Two exposures of a scene lose different tones to black and white. Puts the darkest samples of each into one
// level, and the brightest: whole levels, until they are at least as many as either has below `dark` or above
// `bright`.
void ko_qv_histogram_clip_tails(Histogram& a, Histogram& b, int dark, int bright);

// Gives every level of a plane another one.
void map_levels(Plane<const uint8_t> src, const std::array<uint8_t, 256>& levels, Plane<uint8_t> dst);
