#include "engines/enhance/sce_numbers.h"

#include <algorithm>
#include <cmath>

#include "core/error.h"

SceNumbers::SceNumbers(const ko_qv_sce_settings& s)
    : local{s.local_linear_g0, s.local_linear_g1, s.local_linear_thr0, s.local_linear_thr1},
      global{s.global_linear_g0, s.global_linear_g1, s.global_linear_thr0, s.global_linear_thr1},
      chroma{s.chroma_linear_g0, s.chroma_linear_g1, s.chroma_linear_thr0, s.chroma_linear_thr1},
      highlights_thr(s.highlights_thr),
      de_thr_high(s.de_linear_thr_high),
      de_max_gain(static_cast<int>(2048 * s.de_max_gain)),
      de_slope(de_thr_high ? static_cast<int>(2048 * s.de_max_gain / de_thr_high) : 0),
      chroma_sat(static_cast<int>(1024 * s.chroma_sat)),
      chroma_rest(chroma_sat ? static_cast<int>(1024 * ((1 - s.chroma_sat) / s.chroma_sat)) : 0) {
    require(s.gce_p * 255 >= 1, "The tone curve of the enhancement begins at 0.");
    const int start = static_cast<int>(255 * s.gce_p), end = static_cast<int>(255 * s.gce_y_high);
    for (int i = 0; i < 256; ++i) {
        const double lifted =
            (std::log(start + i) - std::log(start)) * end / (std::log(start + end) - std::log(start));
        tone[i] = i < end ? std::lround(lifted) : i;
        tone_gain[i] = i ? std::lround(static_cast<double>(tone[i]) / i * 1024) : 8191;
        const int dividend = i < 128 ? 8192 : 8192 * 32;
        reciprocal[i] = i ? std::min((2 * dividend + i) / (2 * i), 8191) : 8191;
    }
}
