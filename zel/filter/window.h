// The window that a kernel slides over an image, and plain loops for filters that need no speed.
#pragma once
#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <new>
#include <type_traits>

#include "zel/core/operation.h"

namespace zel {

template <class Source, class Destination = Source> struct Planes {
    const Source* src;
    int64_t src_step;   // in bytes
    Destination* dst;
    int64_t dst_step;
    ZelSize size;
};

template <class Value> struct Tap {
    int64_t offset;   // of the sample from the one in the place of the result, in bytes
    Value value;
};

// The taps of a window are in the order in which the samples lie.
template <class Value> struct Window {
    explicit Window(int64_t size) : taps(new (std::nothrow) Tap<Value>[size]), count(size) {}
    Window(const Value* kernel, ZelSize size, ZelPoint anchor, int64_t step, int64_t pixel_bytes)
        : Window(int64_t{size.width} * size.height) {
        if (!taps) return;
        Tap<Value>* tap = begin();
        for (int64_t y = size.height - 1; y >= 0; --y)
            for (int64_t x = size.width - 1; x >= 0; --x)
                *tap++ = {(anchor.y - y) * step + (anchor.x - x) * pixel_bytes, kernel[y * size.width + x]};
    }

    std::unique_ptr<Tap<Value>[]> taps;   // null without memory
    int64_t count;

    Tap<Value>* begin() const { return taps.get(); }
    Tap<Value>* end() const { return begin() + count; }

    // `at` is the sample in the place of the result.
    template <class Sum, class Sample> Sum sum(const Sample* at) const {
        Sum sum = 0;
        for (const auto& [offset, value] : *this) sum += static_cast<Sum>(*byte_offset(at, offset)) * value;
        return sum;
    }
};

// To the nearest number, halves to even, and saturated. A NaN becomes 0.
template <class Sample, class Value> Sample to_sample(Value value) {
    using Limits = std::numeric_limits<Sample>;
    if constexpr (std::is_floating_point_v<Sample>)
        return static_cast<Sample>(value);
    else if (std::isnan(value))
        return 0;
    else
        return static_cast<Sample>(std::nearbyint(std::clamp<Value>(value, Limits::min(), Limits::max())));
}

// Rounds to the nearest number, halves to even, and saturates, whatever rounding the caller has set.
template <class Sample> Sample quotient(int64_t sum, int64_t divisor) {
    using Limits = std::numeric_limits<Sample>;
    int64_t whole = sum / divisor;
    const int64_t twice = 2 * std::abs(sum % divisor), one = std::abs(divisor);
    if (twice > one || (twice == one && whole % 2)) whole += (sum < 0) == (divisor < 0) ? 1 : -1;
    return static_cast<Sample>(std::clamp<int64_t>(whole, Limits::min(), Limits::max()));
}

// result(const Source* at) -> Destination, for the samples of pixels that have one or more. With
// `keep_fourth`, the last of four stays as it is.
template <class Source, class Destination, class Result>
void for_each_sample(const Planes<Source, Destination>& planes, const Result& result, int channels = 1,
                     bool keep_fourth = false) {
    for (int64_t y = 0; y < planes.size.height; ++y) {
        const Source* const from = byte_offset(planes.src, y * planes.src_step);
        Destination* const to = byte_offset(planes.dst, y * planes.dst_step);
        for (int64_t i = 0; i < int64_t{planes.size.width} * channels; ++i)
            if (!keep_fourth || i % 4 != 3) to[i] = result(from + i);
    }
}

template <class Source, class Destination>
ZelStatus filter_pixels(const Planes<Source, Destination>& planes, const double* kernel, ZelSize size,
                        ZelPoint anchor, int channels, bool keep_fourth) {
    const Window<double> window(kernel, size, anchor, planes.src_step, channels * int64_t{sizeof(Source)});
    if (!window.taps) return zelStsMemAllocErr;
    const auto sum = [&](const Source* at) {
        return to_sample<Destination>(window.template sum<double>(at));
    };
    for_each_sample(planes, sum, channels, keep_fourth);
    return zelStsNoErr;
}

// The least sample of the mask, whose sample `anchor` lies in the place of the result. A NaN counts only
// where there is nothing else. Not in place.
template <class Sample> void minimum_pixels(const Planes<Sample>& planes, ZelSize mask, ZelPoint anchor,
                                            int channels, bool keep_fourth) {
    const auto minimum = [&](const Sample* at) {
        const Sample* row = byte_offset(at, -anchor.y * planes.src_step) - int64_t{anchor.x} * channels;
        Sample least = *row;
        for (int y = 0; y < mask.height; ++y, row = byte_offset(row, planes.src_step))
            for (int64_t x = 0; x < mask.width; ++x)
                least = static_cast<Sample>(std::fmin(least, row[x * channels]));
        return least;
    };
    for_each_sample(planes, minimum, channels, keep_fourth);
}

// What filters with kernels check, in this order
template <class Sample>
ZelStatus check(const Planes<Sample>& planes, const void* kernel, ZelSize size, int divisor = 1) {
    constexpr int64_t bytes = sizeof(Sample);
    if (!planes.src || !planes.dst || !kernel) return zelStsNullPtrErr;
    if (planes.size.width < 1 || planes.size.height < 1 || size.width < 1 || size.height < 1)
        return zelStsSizeErr;
    if (!divisor) return zelStsDivisorErr;
    const bool fits = (int64_t{planes.size.width} + size.width - 1) * bytes <= planes.src_step &&
                      planes.size.width * bytes <= planes.dst_step;
    return fits ? zelStsNoErr : zelStsStepErr;
}
}
