#include "core/curve.h"

#include <algorithm>

ko_qv_pwl_lut ko_qv_pwl_lut_build_curve() {
    constexpr int second = 128;
    ko_qv_pwl_lut lut{{}, {}, 384, 13, CurveMode::equal_segments};
    for (int x = 0; x < lut.count; ++x) {
        const int dividend = x < second ? 8192 : 16384, divisor = x < second ? x : x - second;
        lut.x[x] = x;
        lut.y[x] = divisor ? std::min((dividend + divisor / 2) / divisor, 8191) : 8191;
    }
    return lut;
}
