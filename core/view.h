// Pictures that somebody else owns.
#pragma once
#include <algorithm>
#include <array>

#include "zel/core/types.h"

inline bool same(ZelSize a, ZelSize b) { return a.width == b.width && a.height == b.height; }

template <class Sample> struct Plane {
    Sample* data;
    int width, height;   // in samples
    int stride;          // in bytes, often more than a row needs

    Sample* row(int y) const { return zel::byte_offset(data, int64_t{y} * stride); }
    // Beyond the edges, the first and the last row repeat.
    Sample* nearest_row(int y) const { return row(std::clamp(y, 0, height - 1)); }
    ZelSize size() const { return {width, height}; }
    Plane part(ZelRect r) const { return {row(r.y) + r.x, r.width, r.height, stride}; }
    operator Plane<const Sample>() const { return {data, width, height, stride}; }
};

enum class Layout : uint8_t {
    grey,
    nv12,     // Y, then U and V interleaved. Colour has half the size here and in yuv420, rounded down.
    yuv420,   // Y, U, V
    yuv444,   // Y, U, V of one size
    yuv422,   // Y0 U Y1 V
    rgb,      // planes of one size
    rgb24,
    bgra,
    rgba
};

// Colour that 2 or 4 pixels share
inline bool has_shared_colour(Layout layout) {
    return layout == Layout::nv12 || layout == Layout::yuv420 || layout == Layout::yuv422;
}

// A picture of any layout. Its planes are rows of bytes, whatever the samples; those that the layout lacks
// are empty.
template <class Byte> struct View {
    Layout layout;
    int sample_size;   // in bytes
    ZelSize size;      // in pixels
    std::array<Plane<Byte>, 3> planes;

    operator View<const Byte>() const {
        return {layout, sample_size, size, {planes[0], planes[1], planes[2]}};
    }
};

// Luma, and at half its size (rounded down) colour: U and V interleaved, so that a row has twice as many
// samples.
template <class Sample> struct Nv12 {
    Plane<Sample> luma, chroma;

    operator Nv12<const Sample>() const { return {luma, chroma}; }
    template <class Byte> operator View<Byte>() const {
        const auto bytes = [](Plane<Sample> p) {
            return Plane<Byte>{reinterpret_cast<Byte*>(p.data), p.width * int{sizeof(Sample)}, p.height,
                               p.stride};
        };
        return {Layout::nv12, sizeof(Sample), luma.size(), {bytes(luma), bytes(chroma)}};
    }
};

using Frame = Nv12<const uint8_t>;   // of a still picture

struct PlaneShape {
    int64_t row_bytes;   // 0 if there is no such plane
    int rows;
};
PlaneShape plane_shape(Layout layout, int sample_size, ZelSize size, int plane);

// The samples of one kind: luma, U, red
template <class Byte> struct Channel : Plane<Byte> {
    int step;   // from one sample of a row to the next

    operator Channel<const Byte>() const { return {*this, step}; }
};

// Y, U and V, or R, G and B, of a picture with samples of one byte. A grey one has the first alone.
template <class Byte> std::array<Channel<Byte>, 3> channels_of(const View<Byte>& view) {
    const auto& planes = view.planes;
    const auto [width, height] = view.size;
    const auto part = [](const Plane<Byte>& plane, int first, int step, int columns, int rows) {
        return Channel<Byte>{{plane.data + first, columns, rows, plane.stride}, step};
    };
    const auto packed = [&, w = width, h = height](int red, int green, int blue, int step) {
        return std::array{part(planes[0], red, step, w, h), part(planes[0], green, step, w, h),
                          part(planes[0], blue, step, w, h)};
    };
    switch (view.layout) {
        case Layout::nv12:
            return {{{planes[0], 1},
                     part(planes[1], 0, 2, width / 2, height / 2),
                     part(planes[1], 1, 2, width / 2, height / 2)}};
        case Layout::yuv422:
            return {part(planes[0], 0, 2, width, height), part(planes[0], 1, 4, width / 2, height),
                    part(planes[0], 3, 4, width / 2, height)};
        case Layout::rgb24: return packed(0, 1, 2, 3);
        case Layout::bgra: return packed(2, 1, 0, 4);
        case Layout::rgba: return packed(0, 1, 2, 4);
        default: return {{{planes[0], 1}, {planes[1], 1}, {planes[2], 1}}};
    }
}
