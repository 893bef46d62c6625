// Vectors of any type of number: integers, half, single and double precision, real and complex. These are
// plain loops in the widest precision, for what the camera doesn't calculate with: the types that it uses
// have operations of their own. Pointers and lengths are the caller's to check.
#pragma once
#include <algorithm>
#include <cmath>
#include <complex>
#include <limits>

#include "zel/core/operation.h"

struct ZelHalf {
    uint16_t bits;
};
template <class T> struct ZelComplex { T re, im; };

namespace zel {

using Widest = long double;   // holds every 64-bit integer
using WidestComplex = std::complex<Widest>;

template <class T> Widest wide(T x) { return x; }
inline Widest wide(ZelHalf x) {
    const int exponent = x.bits >> 10 & 31, fraction = x.bits & 1023;
    Widest size = std::ldexp(Widest(exponent ? 1024 + fraction : fraction), std::max(exponent, 1) - 25);
    if (exponent == 31) size = fraction ? NAN : INFINITY;
    return x.bits >> 15 ? -size : size;
}
template <class T> WidestComplex wide(ZelComplex<T> x) { return {wide(x.re), wide(x.im)}; }

// Whatever rounding the caller has set
inline Widest rounded(Widest x, ZelRoundMode mode) {
    if (mode == zelRoundZero || !std::isfinite(x)) return std::trunc(x);
    return mode == zelRoundNearestEven ? x - std::remainder(x, Widest{1}) : std::round(x);
}

// The value times 2^-scale, rounded and saturated. A NaN becomes 0 as an integer.
template <class T> struct Narrow {
    static T from(Widest x, ZelRoundMode mode, int scale) {
        x = std::ldexp(x, -std::clamp(scale, -9999, 9999));
        if constexpr (std::numeric_limits<T>::is_integer) {
            using Limits = std::numeric_limits<T>;
            return std::isnan(x) ? 0 : T(std::clamp<Widest>(rounded(x, mode), Limits::min(), Limits::max()));
        }
        return static_cast<T>(x);
    }
};
template <> struct Narrow<ZelHalf> {
    static ZelHalf from(Widest x, ZelRoundMode mode, int scale) {
        const Widest size = std::fabs(std::ldexp(x, -std::clamp(scale, -9999, 9999)));
        const uint16_t sign = std::signbit(x) ? 0x8000 : 0, infinity = 0x7C00;
        if (std::isnan(x)) return {uint16_t(sign | 0x7E00)};
        if (size >= 65536) return {uint16_t(sign | (mode || std::isinf(x) ? infinity : infinity - 1))};
        const int exponent = size ? std::max(std::ilogb(size), -14) : -14;
        const int units = static_cast<int>(rounded(std::ldexp(size, 10 - exponent), mode));
        return {uint16_t(sign | (((exponent + 14) << 10) + units))};
    }
};
template <class T> struct Narrow<ZelComplex<T>> {
    static ZelComplex<T> from(WidestComplex x, ZelRoundMode mode, int scale) {
        return {Narrow<T>::from(x.real(), mode, scale), Narrow<T>::from(x.imag(), mode, scale)};
    }
};

template <class S, class D>
void convert(const S* src, D* dst, int len, ZelRoundMode mode = zelRoundNearestEven, int scale = 0) {
    for (int i = 0; i < len; ++i) dst[i] = Narrow<D>::from(wide(src[i]), mode, scale);
}

template <class S, class D> void square(const S* src, D* dst, int len, int scale = 0) {
    for (int i = 0; i < len; ++i)
        dst[i] = Narrow<D>::from(wide(src[i]) * wide(src[i]), zelRoundNearestEven, scale);
}

inline bool is_negative(Widest x) { return x < 0; }
inline bool is_negative(WidestComplex) { return false; }

// Whether there was a negative number, which has no root: it becomes a NaN, or 0 as an integer.
template <class S, class D> bool square_root(const S* src, D* dst, int len, int scale = 0) {
    bool negative = false;
    for (int i = 0; i < len; ++i) {
        const auto x = wide(src[i]);
        negative |= is_negative(x);
        dst[i] = Narrow<D>::from(std::sqrt(x), zelRoundNearestEven, scale);
    }
    return negative;
}

template <class S, class D> void logarithm(const S* src, D* dst, int len) {
    for (int i = 0; i < len; ++i) dst[i] = Narrow<D>::from(std::log(wide(src[i])), zelRoundNearestEven, 0);
}

// The sign of a divisor that is 0 plays no part.
inline Widest quotient(Widest x, Widest divisor) { return x / (divisor == Widest{0} ? 0 : divisor); }
inline WidestComplex quotient(WidestComplex x, WidestComplex divisor) {
    return divisor == WidestComplex{} ? WidestComplex{NAN, NAN} : x / divisor;
}

// src / divisors. Whether there was a divisor of 0: the quotient is infinite or, for 0 / 0 and for complex
// numbers, a NaN. A distance of 0 between the dividends makes one serve for all.
template <class Divisor, class S, class D>
bool divide(const Divisor* divisors, const S* src, D* dst, int len, int scale = 0, int distance = 1) {
    bool zero = false;
    for (int i = 0; i < len; ++i) {
        const auto divisor = wide(divisors[i]);
        zero |= divisor == decltype(divisor){};
        dst[i] = Narrow<D>::from(quotient(wide(src[i * distance]), divisor), zelRoundNearestEven, scale);
    }
    return zero;
}

template <class T> auto sum(const T* src, int len) {
    decltype(wide(*src)) total{};
    for (int i = 0; i < len; ++i) total += wide(src[i]);
    return total;
}
template <class T> auto mean(const T* src, int len) { return sum(src, len) / Widest(len); }
template <class A, class B> auto dot_product(const A* a, const B* b, int len) {
    decltype(wide(*a) * wide(*b)) total{};
    for (int i = 0; i < len; ++i) total += wide(a[i]) * wide(b[i]);
    return total;
}

struct Norms {
    Widest largest, sum, squares;   // of the absolute values
};
// The norms of a vector or, with `other`, of its differences from that.
template <class T> Norms norms(const T* src, int len, const T* other = nullptr) {
    Norms result{};
    for (int i = 0; i < len; ++i) {
        const Widest size = std::fabs(wide(src[i]) - (other ? wide(other[i]) : 0));
        result = {std::max(result.largest, size), result.sum + size, result.squares + size * size};
    }
    return result;
}

template <class T> void ramp(T* dst, int len, double offset, double slope) {
    for (int i = 0; i < len; ++i)
        dst[i] = Narrow<T>::from(offset + Widest{slope} * i, zelRoundNearestEven, 0);
}
}
