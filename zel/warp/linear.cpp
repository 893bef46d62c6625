#include "zel/warp/linear.h"

#include "zel/core/rows.h"
#include "zel/core/saturate.h"
#include "zel/warp/geometry.h"

namespace zel::ZEL_LEVEL {

constexpr int chunk = 256;
constexpr bool in_double = level == zelCpuLevelPortable;
using Position = Choose<in_double, f64, f32>;

// Where the pixels of a chunk lie in the source, and the left upper one of the four that each is mixed from.
struct Positions {
    Position x[chunk], y[chunk];
    s32 column[chunk], row[chunk];
};

// NaN becomes 0.
static f64 within(f64 position, f64 last) { return smaller(larger(position, 0.0), last); }

template <bool affine>
static void locate(const f64* c, int x0, int y, f64 last_column, f64 last_row, Positions& at, int count) {
    // The two lowest levels take a position just below a pixel for that pixel; SSE2 for affine warps alone.
    constexpr f64 up = in_double ? 1e-7 : affine && level == zelCpuLevelSse2 ? f64{1e-7f} : 0;
    const RowTransform to_source(c, y);
    for (int i = 0; i < count; ++i) {
        const Point p = to_source.operator()<affine>(x0 + i);
        const f64 u = within(p.x, last_column), v = within(p.y, last_row);
        at.x[i] = static_cast<Position>(u);
        at.y[i] = static_cast<Position>(v);
        at.column[i] = static_cast<s32>(up > 0 ? u + up : f64{at.x[i]});
        at.row[i] = static_cast<s32>(up > 0 ? v + up : f64{at.y[i]});
    }
    const s32 last_cell = static_cast<s32>(last_column) - 1, last_cell_row = static_cast<s32>(last_row) - 1;
    for (int i = 0; i < count; ++i) {
        at.column[i] = smaller(at.column[i], last_cell);
        at.row[i] = smaller(at.row[i], last_cell_row);
    }
}

// Four neighbours as floating-point numbers
template <class T> static T mixed(T p00, T p01, T p10, T p11, T fx, T fy) {
    if constexpr (level == zelCpuLevelAvx2) {
        const T top = multiply_add(fx, p01 - p00, p00), bottom = multiply_add(fx, p11 - p10, p10);
        return multiply_add(fy, bottom - top, top) + T(0.5f);
    } else {
        const T top = p00 + (p01 - p00) * fx, bottom = p10 + (p11 - p10) * fx;
        if constexpr (level <= zelCpuLevelSse2)
            return (T(0.5f) + top) + (bottom - top) * fy;
        else
            return top + (bottom - top) * fy + T(0.5f);
    }
}

template <int channels>
static void sample_plainly(const ZelWarpSource& src, const Positions& at, u8* dst, int count) {
    for (int i = 0; i < count; ++i)
        for (int channel = 0; channel < channels; ++channel) {
            const u8 *const top = src.data + at.row[i] * src.step + at.column[i] * channels + channel,
                            *const bottom = top + src.step;
            const f64 value = mixed<f64>(top[0], top[channels], bottom[0], bottom[channels],
                                         at.x[i] - at.column[i], at.y[i] - at.row[i]);
            dst[i * channels + channel] = static_cast<u8>(value);
        }
}

// The four neighbours of as many pixels as a vector has lanes: left in the lower half of a lane, right in the
// upper one.
struct Neighbours {
    Vec<s32> top, bottom;
};
template <int channels> inline void fetch(const u8* data, s64 step, const s32* columns, const s32* rows,
                                          Neighbours (&neighbours)[channels]) {
    s32 top[Vec<s32>::size], bottom[Vec<s32>::size];
    for (int k = 0; k < Vec<s32>::size; ++k) {
        const u8* const p = data + rows[k] * step + columns[k] * channels;
        Choose<channels == 1, u16, s32> upper, lower;
        memcpy(&upper, p, sizeof upper);
        memcpy(&lower, p + step, sizeof lower);
        top[k] = upper;
        bottom[k] = lower;
    }
    if constexpr (channels == 1) {
        const auto spread = [](Vec<s32> pairs) { return (pairs & 255) | ((pairs << 8) & 0xFF0000); };
        neighbours[0] = {spread(load(top)), spread(load(bottom))};
    } else {
        neighbours[0] = {load(top) & 0xFF00FF, load(bottom) & 0xFF00FF};
        neighbours[1] = {(load(top) >> 8) & 0xFF00FF, (load(bottom) >> 8) & 0xFF00FF};
    }
}

inline Vec<s32> perspective_mix(Neighbours p, Vec<f32> fx, Vec<f32> fy) {
    // Weights in 1/16384, those of the first pixel in the lower half
    const auto weights = [](Vec<f32> part) {
        const Vec<s32> second = rounded(part * 16384.0f);
        return Vec<s16>(Integers((16384 - second) | (second << 16)));
    };
    const auto halves = [](Vec<s32> pairs) { return Vec<s16>(Integers(pairs)); };
    const Vec<s16> across = weights(fx), down = weights(fy);
    const Vec<s32> top = pair_products(halves(p.top), across) >> 8,
                   bottom = pair_products(halves(p.bottom), across) >> 8;
    return (pair_products(halves(top | (bottom << 16)), down) + 33) >> 20;
}
inline Vec<s32> affine_mix(Neighbours p, Vec<f32> fx, Vec<f32> fy) {
    const auto left = [](Vec<s32> pairs) { return to_float(pairs & 255); };
    const auto right = [](Vec<s32> pairs) { return to_float(pairs >> 16); };
    return truncated(mixed(left(p.top), right(p.top), left(p.bottom), right(p.bottom), fx, fy));
}

template <bool affine, int channels, class At>
static void sample(const ZelWarpSource& src, const At& at, u8* dst, int count) {
    constexpr int size = Vec<s32>::size;
    for (int i = 0; i < count; i += size) {   // positions go on to the end of the chunk
        const Vec<s32> column = load(at.column + i), row = load(at.row + i);
        const Vec<f32> fx = load(at.x + i) - to_float(column), fy = load(at.y + i) - to_float(row);
        Neighbours p[channels];
        fetch<channels>(src.data, src.step, at.column + i, at.row + i, p);
        s32 out[channels][size];
        for (int c = 0; c < channels; ++c)
            store(out[c], affine ? affine_mix(p[c], fx, fy) : perspective_mix(p[c], fx, fy));
        for (int k = 0; k < smaller(size, count - i); ++k)
            for (int c = 0; c < channels; ++c) dst[(i + k) * channels + c] = static_cast<u8>(out[c][k]);
    }
}

template <bool affine, int channels = 1>
static void warp(const ZelWarpSource& src, const f64* c, int x, int y, u8* dst, int count) {
    Positions at;
    for (; count > 0; x += chunk, dst += chunk * channels, count -= chunk) {
        const int pixels = smaller(count, chunk), whole = (pixels + 7) & ~7;
        locate<affine>(c, x, y, src.last_column, src.last_row, at, whole);
        if constexpr (in_double)
            sample_plainly<channels>(src, at, dst, pixels);
        else
            sample<affine, channels>(src, at, dst, pixels);
    }
}

void zelWarpLinearPerspective_8u(const ZelWarpSource& src, const double c[9], int x, int y, uint8_t* dst,
                                 int count) {
    warp<false>(src, c, x, y, dst, count);
}
void zelWarpLinearPerspective_8u_c2(const ZelWarpSource& src, const double c[9], int x, int y, uint8_t* dst,
                                    int count) {
    warp<false, 2>(src, c, x, y, dst, count);
}
void zelWarpLinearAffine_8u(const ZelWarpSource& src, const double c[9], int x, int y, uint8_t* dst,
                            int count) {
    warp<true>(src, c, x, y, dst, count);
}
}
