// From floating-point numbers to integers, in a way that loops can be made vectors of. In sources that are
// built for every level only.
#pragma once
#include "zel/core/mxcsr.h"
#include "zel/core/operation.h"
#include "zel/core/saturate.h"

namespace zel::ZEL_LEVEL {

// Calculates as if the caller had neither changed the rounding nor asked for exceptions, and leaves the
// register as it was found. What is calculated stands in a function that isn't inlined: the compiler moves
// calculations past the guard.
class UsualRounding {
  public:
    UsualRounding() : before_(zelGetMxcsr()) { zelSetMxcsr((before_ & ~zelMxcsrRounding) | all_masked); }
    ~UsualRounding() { zelSetMxcsr(before_); }
    UsualRounding(const UsualRounding&) = delete;

  private:
    static constexpr uint32_t all_masked = 0x1F80;
    uint32_t before_;
};

// 2^-scale; beyond the limits, all but the tiniest doubles become 0 or saturated anyway.
inline f64 scale_factor(int scale) {
    const int exponent = 1023 - smaller(larger(scale, -1023), 1074);   // below 1 the number is subnormal
    f64 factor;
    const s64 bits = exponent > 0 ? s64{exponent} << 52 : s64{1} << (51 + exponent);
    __builtin_memcpy(&factor, &bits, sizeof factor);
    return factor;
}

// These three round values within the range of an int.
struct TowardZero {
    int operator()(f64 value) const { return static_cast<int>(value); }
};
struct NearestEven {
    int operator()(f64 value) const {
        return static_cast<int>((value + 6755399441055744.0) - 6755399441055744.0);
    }
};
struct HalfAway {
    int operator()(f64 value) const { return static_cast<int>(value + __builtin_copysign(0.5, value)); }
};

// Rounds values of up to 22 bits.
inline int nearest_even(f32 value) { return static_cast<int>((value + 12582912.f) - 12582912.f); }

// Calls `body` with the rounding that a mode asks for.
template <class Body> auto with_rounding(ZelRoundMode mode, const Body& body) {
    if (mode == zelRoundZero) return body(TowardZero());
    if (mode == zelRoundNearestEven) return body(NearestEven());
    return body(HalfAway());
}

// What a NaN becomes as an integer
struct NanIsZero {
    f64 operator()(f64) const { return 0; }
};
struct NanBySign {
    f64 positive, negative;
    f64 operator()(f64 nan) const { return __builtin_copysign(1, nan) < 0 ? negative : positive; }
};

// Samples are multiplied by the factor, rounded once and saturated.
template <class S, class D, class Round, class Nan>
[[gnu::noinline]] void convert_scaled_row(const S* src, D* dst, int64_t count, f64 factor, Round round,
                                          Nan if_nan) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) {
        const f64 value = src[i] * factor, number = value == value ? value : if_nan(value);
        dst[i] = static_cast<D>(round(smaller(larger(number, f64{lowest<D>}), f64{highest<D>})));
    }
}
}
