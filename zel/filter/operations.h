// Smooths, averages and erodes planes. Steps are the distances of rows in bytes. None of the filters works in
// place unless it says so.
//
// A kernel is applied as a convolution: its last element meets the first sample of the window, and `anchor`
// is the element that meets the sample in the place of the result. It may lie outside the kernel. All samples
// of the windows must be readable, also those beside the region.
#pragma once
#include "zel/core/operation.h"

// The exact sum by `divisor`, to the nearest number, halves to even, and saturated. Where the divisor isn't a
// power of two, 8-bit filters multiply by its single-precision reciprocal.
template <class Sample> using FilterLine = ZelStatus(const Sample* src, int src_step, Sample* dst,
                                                     int dst_step, ZelSize roi, const int32_t* kernel,
                                                     int kernel_size, int anchor, int divisor);
FilterLine<uint8_t> zelImgFilterRow_8u_c1, zelImgFilterColumn_8u_c1;

template <class Sample> using Filter2D = ZelStatus(const Sample* src, int src_step, Sample* dst, int dst_step,
                                                   ZelSize roi, const int32_t* kernel, ZelSize kernel_size,
                                                   ZelPoint anchor, int divisor);
Filter2D<uint8_t> zelImgFilter2D_8u_c1;
Filter2D<int16_t> zelImgFilter2D_16s_c1;
