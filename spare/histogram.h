// Matches histograms, and counts what core/histogram.h doesn't: one sample of four, and samples of 16 bits,
// which have more levels.
#pragma once
#include <array>
#include <vector>

#include "core/histogram.h"

// Of the first sample in each 2 x 2
Histogram ko_qv_compute_histogram_subsampled(Plane<const uint8_t> plane);

// How many samples each of `bins` equal ranges holds, from `lowest` to below `end`. The others don't count.
std::vector<uint32_t> ko_qv_compute_histogram_16u(Plane<const uint16_t> plane, int bins, int lowest, int end);

// As its namesake in core/histogram.h
std::vector<uint32_t> ko_qv_histogram_cdf(std::vector<uint32_t> histogram, int bits);

// The level of `to` that as many samples reach, for each level of `from`
std::array<uint8_t, 256> ko_qv_histogram_match(const Distribution& from, const Distribution& to);
std::vector<int> ko_qv_histogram_match(const std::vector<uint32_t>& from, const std::vector<uint32_t>& to);
