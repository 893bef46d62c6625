// Histograms of planes whose samples have 16 bits, and so more levels than core/histogram.h counts
#pragma once
#include <vector>

#include "core/view.h"

// How many samples each of `bins` equal ranges holds, from `lowest` to below `end`. The others don't count.
std::vector<uint32_t> ko_qv_compute_histogram_16u(Plane<const uint16_t> plane, int bins, int lowest, int end);

// As their namesakes in core/histogram.h
std::vector<uint32_t> ko_qv_histogram_cdf(std::vector<uint32_t> histogram, int bits);
std::vector<int> ko_qv_histogram_match(const std::vector<uint32_t>& from, const std::vector<uint32_t>& to);
