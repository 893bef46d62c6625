#include <string.h>

#include "zel/core/rounding.h"
#include "zel/core/rows.h"
#include "zel/image/copy_convert/operations.h"

namespace zel::ZEL_LEVEL {

namespace {
struct Weights {
    f32 at[4];
};
struct Twist {
    Weights rows[3];
};
// A row of each of three planes
template <class Sample> struct RowOfEach { Sample *first, *second, *third; };
}

// The portable level adds from left to right without rounding in between.
static f32 weighted(Weights w, f32 a, f32 b, f32 c) {
    if constexpr (has_vectors) return (w.at[3] + w.at[0] * a) + (w.at[2] * c + w.at[1] * b);
    return static_cast<f32>(f64{w.at[0]} * a + w.at[3] + f64{w.at[1]} * b + f64{w.at[2]} * c);
}

static s16 to_sample(f32 value) {
    if (!has_vectors && value != value) return 0;
    return static_cast<s16>(nearest_even(larger(smaller(value, 32767.f), -32768.f)));
}

[[gnu::noinline]] static void twist_row(RowOfEach<const s16> from, RowOfEach<s16> to, int64_t count,
                                        Twist twist) {
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) {
        const f32 x = from.first[i], y = from.second[i], z = from.third[i];
        to.first[i] = to_sample(weighted(twist.rows[0], x, y, z));
        to.second[i] = to_sample(weighted(twist.rows[1], x, y, z));
        to.third[i] = to_sample(weighted(twist.rows[2], x, y, z));
    }
}

template <class T> static bool all_planes(T* const planes[3]) { return planes[0] && planes[1] && planes[2]; }

ZelStatus zelImgColorTwist_16s_p3(const int16_t* const src[3], int src_step, int16_t* const dst[3],
                                  int dst_step, ZelSize roi, const float* twist) {
    const bool pointers = src && dst && twist && all_planes(src) && all_planes(dst);
    if (const ZelStatus wrong = check(pointers, roi, src_step, dst_step)) return wrong;
    Twist weights;
    memcpy(&weights, twist, sizeof weights);
    const UsualRounding guard;
    for (int64_t y = 0; y < roi.height; ++y) {
        const auto from = [&](int plane) { return byte_offset(src[plane], y * src_step); };
        const auto to = [&](int plane) { return byte_offset(dst[plane], y * dst_step); };
        twist_row({from(0), from(1), from(2)}, {to(0), to(1), to(2)}, roi.width, weights);
    }
    return zelStsNoErr;
}

// Weights are 16.16 fixed-point numbers. A chroma sample serves two pixels of the row.
static void rgb_row(RowOfEach<const u8> yuv, RowOfEach<u8> rgb, int64_t pairs) {
    const auto [luma, u, v] = yuv;
    const auto [r, g, b] = rgb;
    constexpr int half = has_vectors ? 0 : 32768;
#pragma GCC ivdep
    for (int64_t i = 0; i < pairs; ++i) {
        const int du = u[i] - 128, dv = v[i] - 128;
        const int more_r = (74711 * dv + half) >> 16, more_b = (133169 * du + half) >> 16;
        const int more_g = (-38076 * dv - 25821 * du) >> 16;
        const int first = luma[2 * i], second = luma[2 * i + 1];
        r[2 * i] = static_cast<u8>(saturated<u8>(first + more_r));
        r[2 * i + 1] = static_cast<u8>(saturated<u8>(second + more_r));
        g[2 * i] = static_cast<u8>(saturated<u8>(first + more_g));
        g[2 * i + 1] = static_cast<u8>(saturated<u8>(second + more_g));
        b[2 * i] = static_cast<u8>(saturated<u8>(first + more_b));
        b[2 * i + 1] = static_cast<u8>(saturated<u8>(second + more_b));
    }
}

ZelStatus zelImgYuv420ToRgb_8u_p3(const uint8_t* const src[3], const int* src_steps, uint8_t* const dst[3],
                                  int dst_step, ZelSize roi) {
    if (const ZelStatus wrong = check(src && src_steps && dst, roi)) return wrong;
    if (!all_planes(src) || !all_planes(dst)) return zelStsNullPtrErr;
    for (int64_t y = 0; y < (roi.height & ~1); ++y) {
        const auto to = [&](int plane) { return byte_offset(dst[plane], y * dst_step); };
        rgb_row({byte_offset(src[0], y * src_steps[0]), byte_offset(src[1], y / 2 * src_steps[1]),
                 byte_offset(src[2], y / 2 * src_steps[2])},
                {to(0), to(1), to(2)}, roi.width / 2);
    }
    return (roi.width | roi.height) & 1 ? zelStsDoubleSize : zelStsNoErr;
}
}
