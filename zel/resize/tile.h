// How every resize begins: its checks, and the tile as its rows are written.
#pragma once
#include <algorithm>

#include "zel/resize/specification.h"

namespace zel {

// The source along one direction. Samples beyond an end are the one at that end, unless they lie in memory.
struct Reach {
    int64_t first, last;

    int64_t nearest(int64_t i) const { return std::clamp(i, first, last); }
    bool holds(int64_t index, int taps) const {   // all samples around a position
        return index - taps / 2 + 1 >= first && index + taps / 2 <= last;
    }
};

// A part of the destination, and the source as seen from its first pixel
template <class Sample> struct Tile {
    const ZelResizeSpec& spec;
    const Sample* src;   // the picture's first pixel
    int64_t src_step;
    Sample* dst;
    int64_t dst_step;
    int x, y, width, height;
    Reach columns, rows;
    uint8_t* buffer;

    const Sample* src_row(int64_t row) const { return byte_offset(src, row * src_step); }
    Sample* dst_row(int64_t row) const { return byte_offset(dst, row * dst_step); }
};

// The arguments of a resize
template <class Sample> struct ResizeCall {
    const Sample* src;
    int src_step;
    Sample* dst;
    int dst_step;
    ZelPoint offset;
    ZelSize size;
    int border;
    const ZelResizeSpec* spec;
    uint8_t* buffer;
};

// Makes the checks that all resizes share, in their order, and has the tile written by `render`.
template <class Sample, class Render>
ZelStatus resize(int interpolation, const ResizeCall<Sample>& call, const Render& render) {
    const ZelPoint offset = call.offset;
    const ZelSize size = call.size;
    if (!call.src || !call.dst || !call.spec || !call.buffer) return zelStsNullPtrErr;
    if (!size.width || !size.height) return zelStsNoOperation;
    const ZelResizeSpec& spec = *aligned<ZelResizeSpec>(call.spec);
    if (spec.tag != ZelResizeSpec::valid) return zelStsContextMatchErr;
    if (size.width < 1 || size.height < 1) return zelStsSizeErr;
    if (sizeof(Sample) == 2 && (call.src_step | call.dst_step) & 1) return zelStsStepErr;
    if (offset.x < 0 || offset.y < 0 || offset.x >= spec.x.dst_length || offset.y >= spec.y.dst_length)
        return zelStsOutOfRangeErr;
    if (spec.interpolation != interpolation ||
        (interpolation == zelInterLinear && spec.sample_size != sizeof(Sample)))
        return zelStsNotSupportedModeErr;

    constexpr int type = 7, sides = 0xF0;
    if (call.border & ~(type | sides)) return zelStsBorderErr;
    const bool all = (call.border & type) == zelBorderInMemory;
    if (!all && (call.border & type) != zelBorderReplicate) return zelStsNotSupportedModeErr;
    const auto reach = [&](const ZelResizeAxis& axis, int before, int behind) -> Reach {
        return {all || call.border & before ? INT64_MIN : 0,
                all || call.border & behind ? INT64_MAX : axis.src_length - 1};
    };

    const int64_t above = spec.source_of(spec.y, offset.y);
    render(Tile<Sample>{
        spec, byte_offset(call.src, -above * call.src_step) - spec.source_of(spec.x, offset.x), call.src_step,
        call.dst, call.dst_step, offset.x, offset.y, std::min(size.width, spec.x.dst_length - offset.x),
        std::min(size.height, spec.y.dst_length - offset.y),
        reach(spec.x, zelBorderInMemoryLeft, zelBorderInMemoryRight),
        reach(spec.y, zelBorderInMemoryTop, zelBorderInMemoryBottom), call.buffer});
    return size.width > spec.x.dst_length || size.height > spec.y.dst_length ? zelStsSizeWrn : zelStsNoErr;
}

// Picks an operation by the sample's type.
template <class Sample, class A, class B> constexpr const auto& by_type(const A& for_8u, const B& for_16u) {
    if constexpr (sizeof(Sample) == 1)
        return for_8u;
    else
        return for_16u;
}
}

// The operations: their arguments, with `render` for the tile
#define ZEL_RESIZE(name, Sample, interpolation, render)                                                    \
    ZelStatus name(const Sample* src, int src_step, Sample* dst, int dst_step, ZelPoint offset,            \
                   ZelSize tile, const ZelResizeSpec* spec, uint8_t* buffer) {                             \
        return resize<Sample>(                                                                             \
            interpolation, {src, src_step, dst, dst_step, offset, tile, zelBorderReplicate, spec, buffer}, \
            render<Sample>);                                                                               \
    }
#define ZEL_RESIZE_WITH_BORDER(name, Sample, interpolation, render)                                       \
    ZelStatus name(const Sample* src, int src_step, Sample* dst, int dst_step, ZelPoint offset,           \
                   ZelSize tile, int border, const Sample*, const ZelResizeSpec* spec, uint8_t* buffer) { \
        return resize<Sample>(interpolation,                                                              \
                              {src, src_step, dst, dst_step, offset, tile, border, spec, buffer},         \
                              render<Sample>);                                                            \
    }
