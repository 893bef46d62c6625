// Images with any type of sample and any number of channels. These are plain loops, for what the camera
// doesn't use: its kinds of pixels have operations of their own. Pointers and sizes are the caller's to
// check.
#pragma once
#include "zel/core/operation.h"
#include "zel/image/logic/alpha.h"
#include "zel/vector/any_number.h"

namespace zel {

template <class T> struct Samples {
    T* data;
    int64_t step;   // from row to row, in bytes

    T* row(int64_t y) const { return byte_offset(data, y * step); }
};

// Each written sample becomes formula(old sample, channel).
template <class S, class D, class Formula>
void map_pixels(ZelPixel pixel, Samples<const S> src, Samples<D> dst, ZelSize roi, const Formula& formula) {
    for (int y = 0; y < roi.height; ++y)
        for (int64_t x = 0; x < roi.width; ++x)
            for (int c = 0; c < pixel.written; ++c) {
                const int64_t i = x * pixel.channels + c;
                dst.row(y)[i] = formula(src.row(y)[i], c);
            }
}

// Halves go to even, and what isn't a number becomes the highest integer.
template <class D> D nearest(Widest x) {
    using Limits = std::numeric_limits<D>;
    return Limits::is_integer && std::isnan(x) ? Limits::max() : Narrow<D>::from(x, zelRoundNearestEven, 0);
}

template <class S, class D>
void convert_pixels(ZelPixel pixel, Samples<const S> src, Samples<D> dst, ZelSize roi) {
    map_pixels(pixel, src, dst, roi, [](S sample, int) { return nearest<D>(wide(sample)); });
}

// The range from `least` to `most` becomes 0 to 255.
template <class S>
void scale_pixels(ZelPixel pixel, Samples<const S> src, Samples<uint8_t> dst, ZelSize roi, S least, S most) {
    const Widest factor = 255 / (wide(most) - wide(least));
    map_pixels(pixel, src, dst, roi,
               [&](S sample, int) { return nearest<uint8_t>((wide(sample) - wide(least)) * factor); });
}

// A table for each written channel, one after the other, with an entry for every value from the lowest
template <class T>
void look_up_pixels(ZelPixel pixel, Samples<const T> src, Samples<T> dst, ZelSize roi, const T* tables) {
    constexpr int lowest = std::numeric_limits<T>::min(), entries = 1 << 8 * sizeof(T);
    map_pixels(pixel, src, dst, roi, [&](T sample, int c) { return tables[c * entries + sample - lowest]; });
}

// Positive counts shift to the left, negative ones to the right, rounding down.
template <class T>
void shift_pixels(ZelPixel pixel, Samples<const T> src, Samples<T> dst, ZelSize roi, const int* counts) {
    map_pixels(pixel, src, dst, roi, [&](T sample, int c) {
        const int count = std::clamp(counts[c], -63, 63);
        return static_cast<T>(count < 0 ? int64_t{sample} >> -count : int64_t{sample} << count);
    });
}

// Where the mask, if there is one, isn't 0. A source without distance between its pixels fills with one
// pixel.
template <class T> void copy_pixels(ZelPixel pixel, Samples<const T> src, int src_distance, Samples<T> dst,
                                    ZelSize roi, Samples<const uint8_t> mask = {}) {
    for (int y = 0; y < roi.height; ++y)
        for (int64_t x = 0; x < roi.width; ++x)
            if (!mask.data || mask.row(y)[x])
                std::copy_n(src.row(y) + x * src_distance, pixel.written, dst.row(y) + x * pixel.channels);
}

// The source becomes the part `inside`, and all around it gets one colour.
template <class T> void copy_const_border(ZelPixel pixel, Samples<const T> src, Samples<T> dst,
                                          ZelSize dst_size, ZelRect inside, const T* colour) {
    copy_pixels(pixel, {colour, 0}, 0, dst, dst_size);
    const Samples<T> part{dst.row(inside.y) + int64_t{inside.x} * pixel.channels, dst.step};
    copy_pixels(pixel, src, pixel.channels, part, {inside.width, inside.height});
}

// One channel of pixels with `src_channels` into one of pixels with `dst_channels`
template <class T>
void copy_channel(Samples<const T> src, int src_channels, Samples<T> dst, int dst_channels, ZelSize roi) {
    for (int y = 0; y < roi.height; ++y)
        for (int64_t x = 0; x < roi.width; ++x) dst.row(y)[x * dst_channels] = src.row(y)[x * src_channels];
}

// The first pixel of a row with this value in the channel that `row` points to, or `length`
template <class T> int64_t find_pixel(const T* row, int channels, int64_t length, T value) {
    int64_t x = 0;
    while (x < length && row[x * channels] != value) ++x;
    return x;
}

// Each channel becomes the sum of the three old ones, weighted by a row of the matrix, and the row's last
// number. The channels may lie in planes or, `distance` samples apart, in pixels.
template <class T> void twist_pixels(const Samples<const T> (&src)[3], const Samples<T> (&dst)[3],
                                     int distance, ZelSize roi, const float (&matrix)[3][4]) {
    for (int y = 0; y < roi.height; ++y)
        for (int64_t x = 0; x < roi.width; ++x) {
            Widest old[3];
            for (int c = 0; c < 3; ++c) old[c] = src[c].row(y)[x * distance];
            for (int c = 0; c < 3; ++c) {
                const auto& w = matrix[c];
                dst[c].row(y)[x * distance] =
                    nearest<T>(w[0] * old[0] + w[1] * old[1] + w[2] * old[2] + w[3]);
            }
        }
}

// A row with alphas: in a plane of their own, within the pixels, or, with a distance of 0, one for all
struct Layer {
    const uint8_t *samples, *alphas;
    int alpha_distance;

    uint8_t alpha(int64_t x) const { return alphas[x * alpha_distance]; }
};

inline int times_alpha(int x, int alpha) { return x * alpha / 255; }   // rounded down

inline uint8_t composite(ZelAlphaType type, int a, uint8_t alpha_a, int b, uint8_t alpha_b) {
    if (type < zelAlphaOverPremul) a = times_alpha(a, alpha_a), b = times_alpha(b, alpha_b);
    const auto [of_a, of_b] = alpha_weights(type, alpha_a, alpha_b);
    return static_cast<uint8_t>(std::min(255, times_alpha(a, of_a) + times_alpha(b, of_b)));
}
inline uint8_t composite_alpha(ZelAlphaType type, uint8_t alpha_a, uint8_t alpha_b) {
    const int kind = type % zelAlphaOverPremul;
    if (kind == zelAlphaAtop) return alpha_b;
    return composite(ZelAlphaType(kind + zelAlphaOverPremul), alpha_a, alpha_a, alpha_b, alpha_b);
}

// Writes the colours alone. Reads both layers and their alphas, also where the type gives one no weight.
inline void composite_row(ZelAlphaType type, ZelPixel pixel, Layer a, Layer b, uint8_t* dst, int64_t count) {
    for (int64_t x = 0; x < count; ++x)
        for (int64_t i = x * pixel.channels; i < x * pixel.channels + pixel.written; ++i)
            dst[i] = composite(type, a.samples[i], a.alpha(x), b.samples[i], b.alpha(x));
}
// Writes the result's alpha into the channel behind the colours.
inline void composite_alphas(ZelAlphaType type, ZelPixel pixel, Layer a, Layer b, uint8_t* dst,
                             int64_t count) {
    for (int64_t x = 0; x < count; ++x)
        dst[x * pixel.channels + pixel.written] = composite_alpha(type, a.alpha(x), b.alpha(x));
}
// With `alphas`, pixels get theirs, too.
inline void premultiply_row(ZelPixel pixel, Layer src, uint8_t* dst, int64_t count, bool alphas) {
    for (int64_t x = 0; x < count; ++x) {
        const uint8_t alpha = src.alpha(x);
        const int64_t first = x * pixel.channels;
        for (int64_t i = first; i < first + pixel.written; ++i)
            dst[i] = static_cast<uint8_t>(times_alpha(src.samples[i], alpha));
        if (alphas) dst[first + pixel.written] = alpha;
    }
}
}
