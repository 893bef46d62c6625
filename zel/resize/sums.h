// Weighted sums, in the numbers of the level. In sources that are built for every level only.
#pragma once
#include "zel/core/saturate.h"

namespace zel::ZEL_LEVEL {
using Number = Choose<level == zelCpuLevelPortable, f64, f32>;

// A sample and its weight: their product, unless they are fused into a sum. Below, p(k) is term k.
struct Term {
    Number value, weight;
    operator Number() const { return value * weight; }
};

// Rounded once at the AVX2 level
inline Number fused(Term term, Number sum) {
    if constexpr (level == zelCpuLevelAvx2)
        return __builtin_fmaf(term.value, term.weight, sum);
    else
        return term + sum;
}

template <int taps, class Terms> Number in_order(const Terms& p) {
    Number sum = p(0);
    for (int k = 1; k < taps; ++k) sum += p(k);
    return sum;
}
template <int taps, class Terms> Number in_pairs(const Terms& p) {
    const Number four = (p(0) + p(1)) + (p(2) + p(3));
    if constexpr (taps == 4)
        return four;
    else
        return four + (p(4) + p(5));
}

// Keeps a number's value from the compiler. When it knows the limits of a range, it splits calculations by
// cases instead of using the instructions for the smaller and the larger number, and takes twice as long.
template <class T> T unforeseen(T number) {
    asm("" : "+x"(number));
    return number;
}

// The nearest sample, of two the even one
template <class Sample, class T> struct ToSample {
    const T least = unforeseen(T(lowest<Sample>)), most = unforeseen(T(highest<Sample>));

    Sample operator()(T sum) const {
        constexpr T large = sizeof(T) == 4 ? 0x1.8p23 : 0x1.8p52;   // leaves no bits for a fraction
        return static_cast<Sample>(static_cast<s32>((smaller(larger(sum, least), most) + large) - large));
    }
};
}
