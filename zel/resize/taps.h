// The loops of cubic and Lanczos resizes: weighted sums of 4 or 6 neighbours in a row, then of as many rows.
#pragma once
#include "zel/core/operation.h"

// What destination columns are made of: the samples around index[i], the last one before the column's middle.
struct ZelResizeColumns {
    int taps;
    const int32_t* index;
    const float* weights;
    int64_t distance;   // from the weights of one neighbour to those of the next

    [[gnu::always_inline]] ZelResizeColumns from(int column) const {
        return {taps, index + column, weights + column, distance};
    }
};

template <class Sample>
using ResizeTapsAcross = void(const Sample* src, ZelResizeColumns columns, float* out, int count);
template <class Sample>
using ResizeTapsDown = void(const float* const* rows, const float* weights, int taps, Sample* dst, int count);
// Both at once, for pixels whose neighbours may lie beyond the first and the last column of the source
struct ZelResizeEnds {
    int64_t first, last;
};
template <class Sample> using ResizeTapsAtEdge = void(const Sample* const* rows, const float* weights,
                                                      ZelResizeColumns columns, ZelResizeEnds ends,
                                                      Sample* dst, int count);

ZEL_OPERATION(zelResizeTapsAcross_8u, ResizeTapsAcross<uint8_t>);
ZEL_OPERATION(zelResizeTapsAcross_16u, ResizeTapsAcross<uint16_t>);
ZEL_OPERATION(zelResizeTapsDown_8u, ResizeTapsDown<uint8_t>);
ZEL_OPERATION(zelResizeTapsDown_16u, ResizeTapsDown<uint16_t>);
ZEL_OPERATION(zelResizeTapsAtEdge_8u, ResizeTapsAtEdge<uint8_t>);
ZEL_OPERATION(zelResizeTapsAtEdge_16u, ResizeTapsAtEdge<uint16_t>);
