// The window that a kernel slides over an image.
#pragma once
#include <memory>
#include <new>

#include "zel/core/operation.h"

namespace zel {

template <class Value> struct Tap {
    int64_t offset;   // of the sample from the one in the place of the result, in bytes
    Value value;
};

// Null without memory, else width times height taps in the order in which the samples lie.
template <class Value> std::unique_ptr<Tap<Value>[]> window_of(const Value* kernel, ZelSize size,
                                                               ZelPoint anchor, int64_t step,
                                                               int64_t pixel_bytes) {
    std::unique_ptr<Tap<Value>[]> taps(new (std::nothrow) Tap<Value>[int64_t{size.width} * size.height]);
    if (!taps) return taps;
    Tap<Value>* tap = taps.get();
    for (int64_t y = size.height - 1; y >= 0; --y)
        for (int64_t x = size.width - 1; x >= 0; --x)
            *tap++ = {(anchor.y - y) * step + (anchor.x - x) * pixel_bytes, kernel[y * size.width + x]};
    return taps;
}
}
