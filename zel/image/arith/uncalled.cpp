#include "zel/image/arith/uncalled.h"

#include <algorithm>
#include <cmath>
#include <limits>

using zel::byte_offset;

void zelImgSet_16u_c3(const uint16_t values[3], uint16_t* dst, int dst_step, ZelSize roi) {
    for (int64_t y = 0; y < roi.height; ++y)
        for (int64_t x = 0; x < roi.width; ++x)
            std::copy_n(values, 3, byte_offset(dst, y * dst_step) + 3 * x);
}

// sum(what was there, x, y) for every pixel
template <class Sum> static void accumulate(float* dst, int64_t dst_step, ZelSize roi, const Sum& sum) {
    for (int64_t y = 0; y < roi.height; ++y)
        for (int64_t x = 0; x < roi.width; ++x) {
            float& to = byte_offset(dst, y * dst_step)[x];
            to = sum(to, x, y);
        }
}
template <class Sample> static float sample(const Sample* src, int64_t step, int64_t x, int64_t y) {
    return byte_offset(src, y * step)[x];
}

template <class Sample>
void ZelAccumulate<Sample>::add(const Sample* src, int src_step, float* dst, int dst_step, ZelSize roi) {
    accumulate(dst, dst_step, roi,
               [&](float sum, int64_t x, int64_t y) { return sum + sample(src, src_step, x, y); });
}
template <class Sample> void ZelAccumulate<Sample>::add_square(const Sample* src, int src_step, float* dst,
                                                               int dst_step, ZelSize roi) {
    add_product(src, src_step, src, src_step, dst, dst_step, roi);
}
template <class Sample> void ZelAccumulate<Sample>::add_product(const Sample* a, int a_step, const Sample* b,
                                                                int b_step, float* dst, int dst_step,
                                                                ZelSize roi) {
    accumulate(dst, dst_step, roi, [&](float sum, int64_t x, int64_t y) {
        return sum + sample(a, a_step, x, y) * sample(b, b_step, x, y);
    });
}
template <class Sample> void ZelAccumulate<Sample>::approach(const Sample* src, int src_step, float* dst,
                                                             int dst_step, ZelSize roi, float weight) {
    accumulate(dst, dst_step, roi, [&](float sum, int64_t x, int64_t y) {
        return (sample(src, src_step, x, y) - sum) * weight + sum;
    });
}
template struct ZelAccumulate<uint8_t>;
template struct ZelAccumulate<int8_t>;
template struct ZelAccumulate<uint16_t>;
template struct ZelAccumulate<float>;

// Long double tells the root of a 64-bit number from the half next to it.
template <class Sample> static Sample scaled(long double exact, int scale) {
    using Range = std::numeric_limits<Sample>;
    const long double rounded = std::nearbyint(std::ldexp(exact, -std::clamp(scale, -99, 99)));
    return static_cast<Sample>(std::clamp<long double>(rounded, Range::min(), Range::max()));
}

void zelVecSqr_8u_sfs(const uint8_t* src, uint8_t* dst, int len, int scale) {
    for (int i = 0; i < len; ++i) dst[i] = scaled<uint8_t>(src[i] * src[i], scale);
}
void zelVecSqr_16sc_sfs(const ZelComplex16s* src, ZelComplex16s* dst, int len, int scale) {
    for (int i = 0; i < len; ++i) {
        const double re = src[i].re, im = src[i].im;
        dst[i] = {scaled<int16_t>(re * re - im * im, scale), scaled<int16_t>(2 * re * im, scale)};
    }
}
template <class T> static void square(const std::complex<T>* src, std::complex<T>* dst, int len) {
    for (int i = 0; i < len; ++i) {
        const T re = src[i].real(), im = src[i].imag();
        dst[i] = {re * re - im * im, 2 * (re * im)};
    }
}
void zelVecSqr_32fc(const std::complex<float>* src, std::complex<float>* dst, int len) {
    square(src, dst, len);
}
void zelVecSqr_64fc(const std::complex<double>* src, std::complex<double>* dst, int len) {
    square(src, dst, len);
}

template <class Source> static int scaled_root(const Source* src, int16_t* dst, int len, int scale) {
    bool negative = false;
    for (int i = 0; i < len; ++i) {
        negative |= src[i] < 0;
        dst[i] = scaled<int16_t>(std::sqrt(static_cast<long double>(std::max(src[i], Source{0}))), scale);
    }
    return negative;
}
int zelVecSqrt_16s_sfs(const int16_t* src, int16_t* dst, int len, int scale) {
    return scaled_root(src, dst, len, scale);
}
int zelVecSqrt_32s16s_sfs(const int32_t* src, int16_t* dst, int len, int scale) {
    return scaled_root(src, dst, len, scale);
}
int zelVecSqrt_64s16s_sfs(const int64_t* src, int16_t* dst, int len, int scale) {
    return scaled_root(src, dst, len, scale);
}
int zelVecSqrt_64f(const double* src, double* dst, int len) {
    bool negative = false;
    for (int i = 0; i < len; ++i) {
        negative |= src[i] < 0;
        dst[i] = std::sqrt(src[i]);
    }
    return negative;
}

// Each of the three roots is rounded to an integer.
void zelVecSqrt_16sc(const ZelComplex16s* src, ZelComplex16s* dst, int len) {
    const auto root = [](int square) { return static_cast<int>(std::lrint(std::sqrt(square))); };
    for (int i = 0; i < len; ++i) {
        const int re = src[i].re, im = src[i].im;
        const int length =
            root(static_cast<int>(std::min<int64_t>(int64_t{re} * re + int64_t{im} * im, INT32_MAX)));
        const int other = root((length - re + 1) / 2);
        dst[i] = {static_cast<int16_t>(root((length + re + 1) / 2)),
                  static_cast<int16_t>(im < 0 ? -other : other)};
    }
}
void zelVecSqrt_32fc(const std::complex<float>* src, std::complex<float>* dst, int len) {
    for (int i = 0; i < len; ++i) dst[i] = std::sqrt(src[i]);
}
void zelVecSqrt_64fc(const std::complex<double>* src, std::complex<double>* dst, int len) {
    for (int i = 0; i < len; ++i) dst[i] = std::sqrt(src[i]);
}
