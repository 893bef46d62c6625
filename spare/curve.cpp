#include "spare/curve.h"

#include <algorithm>
#include <bit>
#include <cmath>

// On the line from point i to the next. Rises and falls are rounded towards the first point.
static uint16_t on_segment(const ko_qv_pwl_lut& lut, int i, uint16_t value, int log2_length) {
    const int rise = lut.y[i + 1] - lut.y[i];
    const int64_t part = int64_t{value - lut.x[i]} * std::abs(rise) >> log2_length;
    return static_cast<uint16_t>(rise > 0 ? lut.y[i] + part : lut.y[i] - part);
}

uint16_t ko_qv_pwl_lut_apply(const ko_qv_pwl_lut& lut, uint16_t value) {
    if (lut.mode > CurveMode::table) return value;
    const int last = lut.count - 1;
    if (lut.mode == CurveMode::table) return lut.y[std::min<int>(value, last)];
    if (value <= lut.x[0]) return lut.y[0];
    // A curve for all values ends at 65536, which x holds as 0.
    const int end = last > 1 && lut.x[last] == 0 ? 65536 : lut.x[last];
    if (value >= end) return lut.y[last];
    switch (lut.mode) {
        case CurveMode::search: {
            const int i = static_cast<int>(std::lower_bound(lut.x + 1, lut.x + last, value) - lut.x) - 1;
            const auto length = static_cast<uint16_t>(lut.x[i + 1] - lut.x[i]);
            const float slope = static_cast<float>(lut.y[i + 1] - lut.y[i]) / length;
            return static_cast<uint16_t>(std::lround(lut.y[i] + slope * (value - lut.x[i])));
        }
        case CurveMode::equal_segments: {
            const int log2_length = std::bit_width(static_cast<unsigned>(lut.x[1] - lut.x[0])) - 1;
            return on_segment(lut, std::min((value - lut.x[0]) >> log2_length, last - 1), value, log2_length);
        }
        default: {   // power_of_two_segments
            const int log2_length = std::bit_width(value) - 1;
            return on_segment(lut, std::min(log2_length + 1, last - 1), value, log2_length);
        }
    }
}
