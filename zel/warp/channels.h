// Images with any type of samples and any layout of channels.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <type_traits>

#include "zel/core/types.h"

// A layout plus a type. Images in planes (P3, P4) are given as arrays of pointers to them.
enum ZelWarpLayoutCode : int {
    zelWarpC1 = 0,
    zelWarpC3 = 1,
    zelWarpAC4 = 2,   // alpha, the fourth channel, is left alone
    zelWarpP3 = 3,
    zelWarpC4 = 4,
    zelWarpP4 = 5,

    zelWarp8u = 0 << 3,
    zelWarp32f = 1 << 3,
    zelWarp16u = 2 << 3,
    zelWarp64f = 3 << 3,
    zelWarp16s = 4 << 3
};

namespace zel {

// Calls `body` with a sample of the type that a code names.
template <class Body> auto with_sample_type(int layout_code, const Body& body) {
    switch (layout_code & ~7) {
        case zelWarp8u: return body(uint8_t());
        case zelWarp32f: return body(float());
        case zelWarp64f: return body(double());
        case zelWarp16s: return body(int16_t());
        default: return body(uint16_t());
    }
}

template <class Byte> struct Channels {   // uint8_t, const or not
    Byte* first[4];                       // samples of the channels
    int count;                            // without alpha
    int64_t pixel, step;                  // the distances of pixels and of rows in bytes

    template <class Void> Channels(Void* data, int row_step, int layout_code) : step(row_step) {
        const int layout = layout_code & 7,
                  sample = with_sample_type(layout_code, [](auto s) { return int{sizeof s}; });
        const bool planar = layout == zelWarpP3 || layout == zelWarpP4;
        count = layout == zelWarpC1 ? 1 : layout == zelWarpC4 || layout == zelWarpP4 ? 4 : 3;
        pixel = planar ? sample : sample * (layout == zelWarpAC4 ? 4 : count);
        for (int i = 0; i < 4; ++i) first[i] = static_cast<Byte*>(data) + i * sample;
        if (planar) memcpy(first, data, count * sizeof *first);
    }
    bool are_complete() const {
        for (int i = 0; i < count; ++i)
            if (!first[i]) return false;
        return true;
    }
    template <class T> T* at(int channel, int64_t x, int64_t y) const {
        return reinterpret_cast<T*>(first[channel] + y * step + x * pixel);
    }
};

// Rounds halves away from zero and keeps within the range of integers.
template <class T> T rounded_away(double value) {
    if constexpr (std::is_floating_point_v<T>) return static_cast<T>(value);
    using Range = std::numeric_limits<T>;
    const double within = std::clamp<double>(value, Range::min(), Range::max());
    return static_cast<T>(within + std::copysign(0.5, within));
}
}
