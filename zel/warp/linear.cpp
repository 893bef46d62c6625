#include "zel/warp/linear.h"

#include <string.h>

#include "zel/core/rounding.h"
#include "zel/core/rows.h"
#include "zel/warp/geometry.h"

// The highest level has a second build for processors with AVX-512, which the loader chooses. g++ can do so
// from version 12 on.
#if defined(__AVX2__) && defined(__x86_64__) && __GNUC__ >= 12 && !defined(__SANITIZE_ADDRESS__)
#define ALSO_FOR_AVX512 [[gnu::target_clones("default", "arch=x86-64-v4")]]
#else
#define ALSO_FOR_AVX512
#endif

namespace zel::ZEL_LEVEL {

constexpr int chunk = 256;
constexpr bool in_double = level == zelCpuLevelPortable;
using Number = Choose<in_double, f64, f32>;

// Where the pixels of a chunk come from. Each is mixed from four: `column` and `row` are those of the upper
// left one, `across` and `down` tell how far the pixel lies from there to the next column and row. That is a
// number from 0 to 1, or -32768 times as much for 16-bit arithmetic, which has no +32768.
template <class Part> struct Positions {
    s32 column[chunk], row[chunk];
    Part across[chunk], down[chunk];
};

// NaN becomes 0.
static f64 within(f64 position, f64 last) { return smaller(larger(position, 0.0), last); }

template <class Part> Part part(Number way) {
    if constexpr (sizeof(Part) > sizeof(s16))
        return way;
    else
        return static_cast<Part>(-2 * nearest_even(way * 16384));
}

template <bool affine, class Part> ALSO_FOR_AVX512 static void locate(const ZelWarpSource& src, const f64* c,
                                                                      int x0, int y, Positions<Part>& at,
                                                                      int count) {
    // The builds for the two lowest processor levels count a position just below a pixel as that pixel; SSE2
    // does so for affine warps alone.
    constexpr f64 up = in_double ? 1e-7 : affine && level == zelCpuLevelSse2 ? f64{1e-7f} : 0;
    const f64 last_column = src.last_column, last_row = src.last_row;
    const s32 last_cell = src.last_column - 1, last_cell_row = src.last_row - 1;
    const RowTransform to_source(c, y);
    Number px[chunk], py[chunk];
    for (int i = 0; i < count; ++i) {
        const Point p = to_source.operator()<affine>(x0 + i);
        const f64 u = within(p.x, last_column), v = within(p.y, last_row);
        px[i] = static_cast<Number>(u);
        py[i] = static_cast<Number>(v);
        at.column[i] = static_cast<s32>(up > 0 ? u + up : f64{px[i]});
        at.row[i] = static_cast<s32>(up > 0 ? v + up : f64{py[i]});
    }
    for (int i = 0; i < count; ++i) {   // apart from the doubles, more fit into a register
        at.column[i] = smaller(at.column[i], last_cell);
        at.row[i] = smaller(at.row[i], last_cell_row);
        at.across[i] = part<Part>(px[i] - at.column[i]);
        at.down[i] = part<Part>(py[i] - at.row[i]);
    }
}

// The four neighbours of each pixel: two of the upper row, two of the lower one. A pixel is a number that
// holds one or two samples.
template <class Pixel> struct Neighbours { Pixel left[2][chunk], right[2][chunk]; };

constexpr int run = 16;   // Most of these lie side by side in the source, too.
static bool is_side_by_side(const s32* columns, const s32* rows) {
    s32 apart = 0;
#pragma GCC unroll in_double \
    ? run : 1   // unrolled, it is no vector code, which the portable level lacks anyway
    for (int k = 0; k < run; ++k) apart |= (columns[k] - columns[0] - k) | (rows[k] - rows[0]);
    return !apart;
}

template <class Part, class Pixel>
static void fetch(const ZelWarpSource& src, const Positions<Part>& at, Neighbours<Pixel>& to, int count) {
    constexpr int size = sizeof(Pixel);
    const auto copy = [&]<int pixels>(int i) {
        const u8* from = src.data + at.row[i] * src.step + at.column[i] * size;
        for (int below = 0; below < 2; ++below, from += src.step) {
            memcpy(to.left[below] + i, from, pixels * size);
            memcpy(to.right[below] + i, from + size, pixels * size);
        }
    };
    for (int i = 0; i < count; i += run)
        if (i + run <= count && is_side_by_side(at.column + i, at.row + i))
            copy.template operator()<run>(i);
        else
            for (int k = i; k < smaller(i + run, count); ++k) copy.template operator()<1>(k);
}

// For affine warps, and for all in the portable build
inline u8 mixed(s16 p00, s16 p01, s16 p10, s16 p11, Number across, Number down) {
    if constexpr (level == zelCpuLevelAvx2) {
        const Number top = __builtin_fmaf(across, p01 - p00, p00),
                     bottom = __builtin_fmaf(across, p11 - p10, p10);
        return static_cast<s32>(__builtin_fmaf(down, bottom - top, top) + 0.5f);
    } else {
        const Number top = p00 + (p01 - p00) * across, bottom = p10 + (p11 - p10) * across;
        if constexpr (level <= zelCpuLevelSse2)
            return static_cast<s32>((0.5f + top) + (bottom - top) * down);
        else
            return static_cast<s32>(top + (bottom - top) * down + 0.5f);
    }
}

// For perspective warps: the same in whole numbers, rounded down: (top * (16384 - d) + bottom * d + 33) >>
// 20, where top = (p00 * (16384 - a) + p01 * a) >> 8, bottom is alike, and a and d are the parts in 1/16384.
// Upper halves of 16-bit products give the same number, twice as fast.
inline s16 multiply_high(s16 a, s16 b) { return static_cast<s16>((s32{a} * b) >> 16); }
inline u8 mixed(s16 p00, s16 p01, s16 p10, s16 p11, s16 across, s16 down) {
    const s16 top = p00 * 64 + multiply_high((p00 - p01) * 128, across),
              bottom = p10 * 64 + multiply_high((p10 - p11) * 128, across), apart = (top - bottom) * 2;
    // Whether the 33 takes the lower half of the product, which is lost, to the next number
    const bool carry = static_cast<u16>(apart * down) >= 65536 - 4 * 33;
    return static_cast<s16>(top + multiply_high(apart, down) + carry) >> 6;
}

template <class Part, class Pixel>
ALSO_FOR_AVX512 static void mix(const Positions<Part>& at, const Neighbours<Pixel>& p, u8* dst, int count) {
    typedef Pixel AtAnyAddress __attribute__((aligned(1), may_alias));
    AtAnyAddress* const to = reinterpret_cast<AtAnyAddress*>(dst);
    for (int i = 0; i < count; ++i) {
        Pixel pixel = 0;
        for (int bit = 0; bit < 8 * int{sizeof(Pixel)}; bit += 8) {
            const auto sample = [bit](Pixel pixel) -> s16 { return pixel >> bit & 255; };
            pixel |= mixed(sample(p.left[0][i]), sample(p.right[0][i]), sample(p.left[1][i]),
                           sample(p.right[1][i]), at.across[i], at.down[i])
                     << bit;
        }
        to[i] = pixel;
    }
}

template <bool affine, class Pixel = u8>
static void warp(const ZelWarpSource& src, const f64* c, int x, int y, u8* dst, int count) {
    Positions<Choose<affine || in_double, Number, s16>> at;
    Neighbours<Pixel> neighbours;
    for (; count > 0; x += chunk, dst += chunk * sizeof(Pixel), count -= chunk) {
        const int pixels = smaller(count, chunk);
        locate<affine>(src, c, x, y, at, pixels);
        fetch(src, at, neighbours, pixels);
        mix(at, neighbours, dst, pixels);
    }
}

void zelWarpLinearPerspective_8u(const ZelWarpSource& src, const double c[9], int x, int y, uint8_t* dst,
                                 int count) {
    warp<false>(src, c, x, y, dst, count);
}
void zelWarpLinearPerspective_8u_c2(const ZelWarpSource& src, const double c[9], int x, int y, uint8_t* dst,
                                    int count) {
    warp<false, u16>(src, c, x, y, dst, count);
}
void zelWarpLinearAffine_8u(const ZelWarpSource& src, const double c[9], int x, int y, uint8_t* dst,
                            int count) {
    warp<true>(src, c, x, y, dst, count);
}
}
