// The loops of super-sampling: one adds up source rows, the other makes pixels of the sums.
#pragma once
#include "zel/core/operation.h"

// How `dst` pixels cover `src` columns. All further ones repeat it.
struct ZelResizePeriod {
    int src, dst, taps;
    const int32_t* index;   // `taps` columns for each pixel, and how much of them it covers
    const float* weights;
    bool rows_too;   // whether the picture gets fewer rows as well
};

// Adds a row to the sums, or begins them anew with it.
template <class Sample>
using ResizeAddRow = void(const Sample* src, float weight, bool anew, float* sums, int count);
// The first pixel is `phase` pixels behind the start of a period, to which `sums` points.
template <class Sample> using ResizeAverage = void(const float* sums, const ZelResizePeriod& period,
                                                   int phase, float factor, Sample* dst, int count);

ZEL_OPERATION(zelResizeAddRow_8u, ResizeAddRow<uint8_t>);
ZEL_OPERATION(zelResizeAddRow_16u, ResizeAddRow<uint16_t>);
ZEL_OPERATION(zelResizeAverage_8u, ResizeAverage<uint8_t>);
ZEL_OPERATION(zelResizeAverage_16u, ResizeAverage<uint16_t>);
