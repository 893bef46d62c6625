// What the HDR pipeline found out, as text in the dump folder.
#pragma once
#include <span>

#include "core/histogram.h"
#include "engines/registration/motion.h"

void ko_qv_log_warp_params(std::span<const Motion> motions);
void ko_qv_log_histogram(std::span<const Histogram> histograms, std::span<const Distribution> distributions);
