#include "zel/core/rounding.h"
#include "zel/core/rows.h"
#include "zel/vector/operations.h"

namespace zel::ZEL_LEVEL {

// Calls `store` with each value of a ramp. The portable level multiplies, the others add: `lanes` values at a
// time, in 4 vectors.
template <class T, class Store> static void ramp(int64_t len, T offset, T slope, const Store& store) {
    if (!has_vectors || __builtin_isinf(slope)) {   // Sums would keep the NaN that 0 * slope is.
        for (int64_t i = 0; i < len; ++i) store(i, i * f64{slope} + f64{offset});
        return;
    }
    constexpr int vector = 16 / sizeof(T), lanes = 4 * vector;
    T start[lanes], values[lanes];
    for (int i = 0; i < lanes; ++i) {
        start[i] = i < vector ? i * slope : start[i - vector] + vector * slope;
        values[i] = start[i] + offset;
    }
    int64_t i = 0;
    for (; i + lanes <= len; i += lanes)
        for (int lane = 0; lane < lanes; ++lane) {
            store(i + lane, values[lane]);
            values[lane] += lanes * slope;
        }
    for (T value = values[0]; i < len; ++i, value += slope) store(i, value);
}

ZelStatus zelVecRamp_32f(float* dst, int len, float offset, float slope) {
    if (const ZelStatus wrong = check(dst, {len, 1})) return wrong;
    ramp(len, offset, slope, [=](int64_t i, auto value) { dst[i] = static_cast<f32>(value); });
    return zelStsNoErr;
}

template <class Round>
[[gnu::noinline]] static void whole_ramp(s32* dst, int64_t len, f64 offset, f64 slope, Round round) {
    ramp(len, offset, slope, [=](int64_t i, f64 value) {
        dst[i] = round(smaller(larger(value, f64{lowest<s32>}), f64{highest<s32>}));
    });
}
ZelStatus zelVecRamp_32s(int32_t* dst, int len, double offset, double slope) {
    if (const ZelStatus wrong = check(dst, {len, 1})) return wrong;
    const UsualRounding guard;
    if (has_vectors && slope != 0)
        whole_ramp(dst, len, offset, slope, NearestEven());
    else
        whole_ramp(dst, len, offset, slope, HalfAway());
    return zelStsNoErr;
}
}
