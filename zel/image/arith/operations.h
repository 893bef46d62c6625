// Calculates with the pixels of one or two images, or with a constant. Steps are the distances of rows in
// bytes. `_sfs`: the exact result is multiplied by 2^-scale, rounded to the nearest number, halves to even,
// and saturated.
#pragma once
#include "zel/core/operation.h"

ZEL_OPERATION(zelImgAdd_16s_c1_sfs, TwoSourcesScaled<int16_t>);
ZEL_OPERATION(zelImgSub_16s_c1_sfs, TwoSourcesScaled<int16_t>);   // src2 - src1, as in the others
ZEL_OPERATION(zelImgMul_16s_c1_sfs, TwoSourcesScaled<int16_t>);
ZEL_OPERATION(zelImgAdd_16u_c1_sfs, TwoSourcesScaled<uint16_t>);
ZEL_OPERATION(zelImgSub_16u_c1_sfs, TwoSourcesScaled<uint16_t>);
ZEL_OPERATION(zelImgMul_16u_c1_sfs, TwoSourcesScaled<uint16_t>);
ZEL_OPERATION(zelImgSub_8u_c1_sfs, TwoSourcesScaled<uint8_t>);
ZEL_OPERATION(zelImgMul_8u_c1_sfs, TwoSourcesScaled<uint8_t>);

ZEL_OPERATION(zelImgAddC_16s_c1_sfs, WithConstantScaled<int16_t>);
ZEL_OPERATION(zelImgSubC_16s_c1_sfs, WithConstantScaled<int16_t>);   // src - value
ZEL_OPERATION(zelImgMulC_16s_c1_sfs, WithConstantScaled<int16_t>);
ZEL_OPERATION(zelImgAddC_16u_c1_sfs, WithConstantScaled<uint16_t>);
ZEL_OPERATION(zelImgAddC_16u_c3_sfs, WithConstantScaled<uint16_t, const uint16_t*>);   // one for each channel
ZEL_OPERATION(zelImgMulC_16u_c1_sfs, WithConstantScaled<uint16_t>);
ZEL_OPERATION(zelImgMulC_8u_c1_sfs, WithConstantScaled<uint8_t>);

// Squares and roots take rows from top to bottom only, and odd steps as one byte less.
ZEL_OPERATION(zelImgSqr_16s_c1_sfs, OneSourceScaled<int16_t>);
ZEL_OPERATION(zelImgSqr_16u_c1_sfs, OneSourceScaled<uint16_t>);
ZEL_OPERATION(zelImgSqrt_16u_c1_sfs, OneSourceScaled<uint16_t>);

// src2 / src1. A division by 0 gives 65535, or 0 for 0 / 0, and the warning zelStsDivByZero.
ZEL_OPERATION(zelImgDiv_16u_c1_sfs, TwoSourcesScaled<uint16_t>);

OneSourceScaled<int16_t> zelImgExp_16s_c1_sfs;   // e^src; halves go up

ZEL_OPERATION(zelImgAbsDiff_8u_c1, TwoSources<uint8_t>);
ZEL_OPERATION(zelImgAbsDiff_16u_c1, TwoSources<uint16_t>);
ZEL_OPERATION(zelImgAbsDiff_32f_c1, TwoSources<float>);

// The difference to a constant, which is saturated first.
template <class Sample, class Constant = int> using AbsDiffC = ZelStatus(const Sample* src, int src_step,
                                                                         Sample* dst, int dst_step,
                                                                         ZelSize roi, Constant value);
ZEL_OPERATION(zelImgAbsDiffC_8u_c1, AbsDiffC<uint8_t>);
ZEL_OPERATION(zelImgAbsDiffC_16u_c1, AbsDiffC<uint16_t>);
ZEL_OPERATION(zelImgAbsDiffC_32f_c1, AbsDiffC<float, float>);

// The lowest integer becomes the highest.
ZEL_OPERATION(zelImgAbs_16s_c1, OneSource<int16_t>);   // an odd step counts as one byte less
ZEL_OPERATION(zelImgAbs_32s_c1, OneSource<int32_t>);
ZEL_OPERATION(zelImgAbs_32f_c1, OneSource<float>);
ZEL_OPERATION(zelImgAbs_64f_c1, OneSource<double>);

ZEL_OPERATION(zelImgMul_32f_c1, TwoSources<float>);
ZEL_OPERATION(zelImgDiv_32f_c1, TwoSources<float>);   // src2 / src1, with the warning zelStsDivByZero
ZEL_OPERATION(zelImgSqr_32f_c1, OneSource<float>);
ZEL_OPERATION(zelImgAddC_32f_c1, WithConstant<float>);
ZEL_OPERATION(zelImgMulC_32f_c1, WithConstant<float>);
ZEL_OPERATION(zelImgDivC_32f_c1, WithConstant<float>);   // times the rounded reciprocal

// dst += src1 * src2. The last bit depends on the processor level.
ZEL_OPERATION(zelImgAddProduct_32f_c1_i, TwoSources<float>);
