// Vec<T>: as many samples as a register of the level holds, for rows where a benchmark shows that a plain
// loop is too slow. Operators work sample by sample, and a plain number stands for a vector full of it, so
// that one formula serves a vector and a single sample. In sources that are built for every level only.
#pragma once
#include "zel/core/level.h"
#include "zel/core/types.h"
#ifdef __AVX__
#include <immintrin.h>
#else
#include <smmintrin.h>   // half the time to compile
#endif

namespace zel::ZEL_LEVEL {

#ifdef __AVX2__
using Integers = __m256i;
using Floats = __m256;
#define ZEL_MM(name) _mm256_##name
#else
using Integers = __m128i;
using Floats = __m128;
#define ZEL_MM(name) _mm_##name
#endif

template <class T> constexpr bool is_signed = T(-1) < T(0);

template <class T> struct Register {
    typedef T Type __attribute__((vector_size(sizeof(Integers))));
    typedef T AtAnyAddress __attribute__((vector_size(sizeof(Integers)), aligned(1), may_alias));
};

template <class T> struct Vec {
    static constexpr int size = sizeof(Integers) / sizeof(T);
    using Bits = typename Register<T>::Type;
    Bits bits;

    Vec() = default;
    Vec(Bits b) : bits(b) {}
    Vec(T value) : bits(value - Bits{}) {}   // a sum would make 0 of -0
    explicit Vec(Integers b) : bits(reinterpret_cast<Bits>(b)) {}
    explicit operator Integers() const { return reinterpret_cast<Integers>(bits); }

    friend Vec operator+(Vec a, Vec b) { return a.bits + b.bits; }
    friend Vec operator-(Vec a, Vec b) { return a.bits - b.bits; }
    friend Vec operator*(Vec a, Vec b) { return a.bits * b.bits; }   // integers keep the low half
    friend Vec operator&(Vec a, Vec b) { return a.bits & b.bits; }
    friend Vec operator|(Vec a, Vec b) { return a.bits | b.bits; }

    // A mask for select. Integers of one size share their masks.
    friend auto operator>(Vec a, Vec b) { return a.bits > b.bits; }
    friend auto operator<(Vec a, Vec b) { return a.bits < b.bits; }
    friend auto operator==(Vec a, Vec b) { return a.bits == b.bits; }
};

template <class T, class Mask> Vec<T> select(Mask mask, Vec<T> yes, Vec<T> no) {
    return mask ? yes.bits : no.bits;
}

template <class T> Vec<T> load(const T* p) {
    return typename Register<T>::Type(*reinterpret_cast<const typename Register<T>::AtAnyAddress*>(p));
}
template <class T> void store(T* p, Vec<T> v) {
    *reinterpret_cast<typename Register<T>::AtAnyAddress*>(p) = v.bits;
}

// Shifts of 16-bit and 32-bit integers by a count known at run time.
template <class T> Vec<T> operator<<(Vec<T> v, int count) {
    const Integers bits(v);
    const __m128i by = _mm_cvtsi32_si128(count);
    return Vec<T>(sizeof(T) == 2 ? ZEL_MM(sll_epi16)(bits, by) : ZEL_MM(sll_epi32)(bits, by));
}
template <class T> Vec<T> operator>>(Vec<T> v, int count) {
    const Integers bits(v);
    const __m128i by = _mm_cvtsi32_si128(count);
    if constexpr (is_signed<T>)
        return Vec<T>(sizeof(T) == 2 ? ZEL_MM(sra_epi16)(bits, by) : ZEL_MM(sra_epi32)(bits, by));
    else
        return Vec<T>(sizeof(T) == 2 ? ZEL_MM(srl_epi16)(bits, by) : ZEL_MM(srl_epi32)(bits, by));
}

inline Vec<u16> subtract_saturated(Vec<u16> a, Vec<u16> b) {
    return Vec<u16>(ZEL_MM(subs_epu16)(Integers(a), Integers(b)));
}

// Floats: the second one where either is a NaN.
template <class T> Vec<T> smaller(Vec<T> a, Vec<T> b) { return select(a < b, a, b); }
template <class T> Vec<T> larger(Vec<T> a, Vec<T> b) { return select(a > b, a, b); }
inline Vec<u8> smaller(Vec<u8> a, Vec<u8> b) { return Vec<u8>(ZEL_MM(min_epu8)(Integers(a), Integers(b))); }
inline Vec<u8> larger(Vec<u8> a, Vec<u8> b) { return Vec<u8>(ZEL_MM(max_epu8)(Integers(a), Integers(b))); }
inline Vec<s16> smaller(Vec<s16> a, Vec<s16> b) {
    return Vec<s16>(ZEL_MM(min_epi16)(Integers(a), Integers(b)));
}
inline Vec<s16> larger(Vec<s16> a, Vec<s16> b) {
    return Vec<s16>(ZEL_MM(max_epi16)(Integers(a), Integers(b)));
}
inline Vec<u16> smaller(Vec<u16> a, Vec<u16> b) { return a - subtract_saturated(a, b); }
inline Vec<u16> larger(Vec<u16> a, Vec<u16> b) { return b + subtract_saturated(a, b); }

// The samples of one vector in twice their size. Which of them are `low` depends on the level: narrow puts
// them together again.
template <class T> struct Wide { Vec<T> low, high; };

template <class W, class T> Wide<W> widen(Vec<T> v) {
    static_assert(sizeof(W) == 2 * sizeof(T) && sizeof(T) <= 2);
    const Integers bits(v), zero{};
    if constexpr (sizeof(T) == 1) {
        static_assert(!is_signed<T>);
        return {Vec<W>(ZEL_MM(unpacklo_epi8)(bits, zero)), Vec<W>(ZEL_MM(unpackhi_epi8)(bits, zero))};
    } else if constexpr (is_signed<T>) {
        return {Vec<W>(ZEL_MM(srai_epi32)(ZEL_MM(unpacklo_epi16)(bits, bits), 16)),
                Vec<W>(ZEL_MM(srai_epi32)(ZEL_MM(unpackhi_epi16)(bits, bits), 16))};
    } else {
        return {Vec<W>(ZEL_MM(unpacklo_epi16)(bits, zero)), Vec<W>(ZEL_MM(unpackhi_epi16)(bits, zero))};
    }
}

// Saturates, for every value of the wide samples.
template <class T> Vec<T> narrow(Wide<s16> v) {
    static_assert(sizeof(T) == 1 && !is_signed<T>);
    return Vec<T>(ZEL_MM(packus_epi16)(Integers(v.low), Integers(v.high)));
}
template <class T> Vec<T> narrow(Wide<u16> v) {
    const Vec<u16> most(u16{255});
    const Vec<u16> low = smaller(v.low, most), high = smaller(v.high, most);
    return narrow<T>(Wide<s16>{Vec<s16>(Integers(low)), Vec<s16>(Integers(high))});
}
template <class T> Vec<T> narrow(Wide<s32> v) {
    if constexpr (is_signed<T>) {
        return Vec<T>(ZEL_MM(packs_epi32)(Integers(v.low), Integers(v.high)));
    } else {
#ifdef __SSE4_1__
        return Vec<T>(ZEL_MM(packus_epi32)(Integers(v.low), Integers(v.high)));
#else   // SSE2 packs signed samples only: move the range down and up again
        const auto moved = [](Vec<s32> x) { return select(x > 0, x, Vec<s32>(0)) - 0x8000; };
        return Vec<T>(Integers(narrow<s16>(Wide<s32>{moved(v.low), moved(v.high)}))) + T(0x8000);
#endif
    }
}
template <class T> Vec<T> narrow(Wide<u32> v) {
    const Vec<u32> most(u32{65535});
    const Vec<u32> low = smaller(v.low, most), high = smaller(v.high, most);
    return narrow<T>(Wide<s32>{Vec<s32>(Integers(low)), Vec<s32>(Integers(high))});
}

// Like widen and narrow, but with all samples in their order
inline Vec<s16> load_widened(const u8* p) {
#ifdef __AVX2__
    return Vec<s16>(_mm256_cvtepu8_epi16(_mm_loadu_si128(reinterpret_cast<const __m128i*>(p))));
#else
    return Vec<s16>(_mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(p)), Integers{}));
#endif
}
template <class T, class W> Vec<T> narrow(Vec<W> first, Vec<W> second) {
    const Vec<T> packed = narrow<T>(Wide<W>{first, second});
#ifdef __AVX2__
    return Vec<T>(
        _mm256_permute4x64_epi64(Integers(packed), 0xD8));   // packing keeps the 128-bit halves apart
#else
    return packed;
#endif
}
template <class T, class W> void store_narrowed(T* p, Vec<W> first, Vec<W> second) {
    store(p, narrow<T>(first, second));
}

// The interleaved samples of a and b, in the order of widen.
inline Wide<s16> interleaved(Vec<s16> a, Vec<s16> b) {
    return {Vec<s16>(ZEL_MM(unpacklo_epi16)(Integers(a), Integers(b))),
            Vec<s16>(ZEL_MM(unpackhi_epi16)(Integers(a), Integers(b)))};
}

// Whole products of 16-bit samples, their upper halves, and the sums of two neighbouring products.
inline Vec<s16> multiply_high(Vec<s16> a, Vec<s16> b) {
    return Vec<s16>(ZEL_MM(mulhi_epi16)(Integers(a), Integers(b)));
}
inline Vec<u16> multiply_high(Vec<u16> a, Vec<u16> b) {
    return Vec<u16>(ZEL_MM(mulhi_epu16)(Integers(a), Integers(b)));
}
template <class W, class T> Wide<W> multiply_wide(Vec<T> a, Vec<T> b) {
    static_assert(sizeof(T) == 2 && sizeof(W) == 4);
    const Integers low(Vec<u16>(Integers(a)) * Vec<u16>(Integers(b))), high(multiply_high(a, b));
    return {Vec<W>(ZEL_MM(unpacklo_epi16)(low, high)), Vec<W>(ZEL_MM(unpackhi_epi16)(low, high))};
}
inline Vec<s32> pair_products(Vec<s16> a, Vec<s16> b) {
    return Vec<s32>(ZEL_MM(madd_epi16)(Integers(a), Integers(b)));
}

// Every sample added to all that come before it
inline Vec<s32> running_sum(Vec<s32> v) {
#ifdef __AVX2__
    Integers sum(v);
    sum = _mm256_add_epi32(sum, _mm256_bslli_epi128(sum, 4));
    sum = _mm256_add_epi32(sum, _mm256_bslli_epi128(sum, 8));
    const Integers first_half = _mm256_permute2x128_si256(sum, sum, 0x08);
    return Vec<s32>(_mm256_add_epi32(sum, _mm256_shuffle_epi32(first_half, 0xFF)));
#else
    Integers sum(v);
    sum = _mm_add_epi32(sum, _mm_bslli_si128(sum, 4));
    return Vec<s32>(_mm_add_epi32(sum, _mm_bslli_si128(sum, 8)));
#endif
}
inline Vec<s32> last_everywhere(Vec<s32> v) {
#ifdef __AVX2__
    return Vec<s32>(_mm256_permutevar8x32_epi32(Integers(v), _mm256_set1_epi32(7)));
#else
    return Vec<s32>(_mm_shuffle_epi32(Integers(v), 0xFF));
#endif
}

inline Vec<f32> to_float(Vec<s32> v) { return ZEL_MM(cvtepi32_ps)(Integers(v)); }
inline Vec<s32> rounded(Vec<f32> v) { return Vec<s32>(ZEL_MM(cvtps_epi32)(v.bits)); }   // halves to even
inline Vec<s32> truncated(Vec<f32> v) { return Vec<s32>(ZEL_MM(cvttps_epi32)(v.bits)); }

#undef ZEL_MM
}
