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
// Where the divisor is no power of two or the taps add up to more than 512, these add in single precision,
// and processor levels may differ by 1, or by more where large taps cancel each other out.
FilterLine<int16_t> zelImgFilterRow_16s_c1, zelImgFilterColumn_16s_c1;

template <class Sample> using Filter2D = ZelStatus(const Sample* src, int src_step, Sample* dst, int dst_step,
                                                   ZelSize roi, const int32_t* kernel, ZelSize kernel_size,
                                                   ZelPoint anchor, int divisor);
Filter2D<uint8_t> zelImgFilter2D_8u_c1;
Filter2D<int16_t> zelImgFilter2D_16s_c1;

// Derivatives, saturated: X is the left column minus the right one, Y the row below minus the one above, each
// with the weights 1 2 1.
OneSource<int16_t> zelImgFilterSobelX_16s_c1, zelImgFilterSobelY_16s_c1;

// Some processor levels ask for a buffer, of the size that the query gives.
ZelStatus zelImgFilter2D_64f_c1(const double* src, int src_step, double* dst, int dst_step, ZelSize roi,
                                const double* kernel, ZelSize kernel_size, ZelPoint anchor, uint8_t* buffer);
ZelStatus zelImgFilter2DGetBufferSize_64f(ZelSize kernel_size, int roi_width, int* size);

// The mean of the mask around each sample, in place or not. Of an even mask the larger part lies on the right
// and below. `border` is a ZelBorderType for the sides that aren't in memory, whose value is *border_value
// (null counts as 0, but not where `border` is 0). The buffer, at any address, has the size that the query
// gives for one channel.
template <class Sample> using FilterBox = ZelStatus(const Sample* src, int src_step, Sample* dst,
                                                    int dst_step, ZelSize roi, ZelSize mask, uint32_t border,
                                                    const Sample* border_value, uint8_t* buffer);
ZEL_OPERATION(zelImgFilterBoxBorder_8u_c1, FilterBox<uint8_t>);
ZEL_OPERATION(zelImgFilterBoxBorder_16u_c1, FilterBox<uint16_t>);
ZEL_OPERATION(zelImgFilterBoxBorder_16s_c1, FilterBox<int16_t>);
ZelStatus zelImgFilterBoxBorderGetBufferSize(ZelSize roi, ZelSize mask, int data_type, int channels,
                                             int* size);

// The least sample of the mask, whose sample `anchor` lies in the place of the result; in place or not. All
// samples of the masks must be readable.
template <class Sample> using FilterMin = ZelStatus(const Sample* src, int src_step, Sample* dst,
                                                    int dst_step, ZelSize roi, ZelSize mask, ZelPoint anchor);
ZEL_OPERATION(zelImgFilterMin_8u_c1, FilterMin<uint8_t>);
ZEL_OPERATION(zelImgFilterMin_16u_c1, FilterMin<uint16_t>);
ZEL_OPERATION(zelImgFilterMin_16s_c1, FilterMin<int16_t>);
ZEL_OPERATION(zelImgFilterMin_32f_c1, FilterMin<float>);   // passes over NaNs
