// Histograms of planes whose samples have 16 bits. core/histogram.h distributes and matches them.
#pragma once
#include <vector>

#include "core/view.h"

// How many samples each of `bins` equal ranges holds, from `lowest` to below `end`. The others don't count.
std::vector<int> ko_qv_compute_histogram_16u(Plane<const uint16_t> plane, int bins, int lowest, int end);
