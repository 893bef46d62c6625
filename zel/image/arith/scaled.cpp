#include "zel/core/rows.h"
#include "zel/core/saturate.h"
#include "zel/image/arith/operations.h"

namespace zel::ZEL_LEVEL {

// What multiplies an exact result, or a vector of them, by 2^-scale.
struct Unscaled {
    template <class Value> Value operator()(Value value) const { return value; }
};
struct ScaledDown {
    int shift;   // 1 to 31
    // to the nearest number, halves to even
    template <class Value> Value operator()(Value value) const {
        return (value + ((1 << (shift - 1)) - 1) + (value >> shift & 1)) >> shift;
    }
};
struct ScaledUp {
    int shift;   // 1 to 16: whatever isn't 0 then leaves the range
    template <class Value> Value operator()(Value value) const { return saturated<s16>(value) << shift; }
};

template <class Scale>
static void subtract_row(const s16* a, const s16* b, s16* dst, int64_t count, Scale scaled) {
    int64_t i = 0;
    if constexpr (has_vectors) {
        const Vec<s16> minus_and_plus(Integers(Vec<s32>(0x0001FFFF)));
        for (; i + Vec<s16>::size <= count; i += Vec<s16>::size) {
            const Wide<s16> pairs = interleaved(load(a + i), load(b + i));
            const Vec<s32> low = pair_products(pairs.low, minus_and_plus);
            const Vec<s32> high = pair_products(pairs.high, minus_and_plus);
            store(dst + i, narrow<s16>(Wide<s32>{scaled(low), scaled(high)}));
        }
    }
    for (; i < count; ++i) dst[i] = saturated<s16>(scaled(s32{b[i]} - s32{a[i]}));
}

ZelStatus zelImgSub_16s_c1_sfs(const int16_t* a, int a_step, const int16_t* b, int b_step, int16_t* dst,
                               int dst_step, ZelSize roi, int scale) {
    const auto subtract = [&](auto row, auto scaled) {
        return for_each_row(row, {a, a_step}, {b, b_step}, {dst, dst_step}, roi, scaled);
    };
    if (scale > 0) return subtract(subtract_row<ScaledDown>, ScaledDown{smaller(scale, 31)});
    if (scale < 0) return subtract(subtract_row<ScaledUp>, ScaledUp{-larger(scale, -16)});
    return subtract(subtract_row<Unscaled>, Unscaled{});
}
}
