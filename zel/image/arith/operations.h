// Calculates with the pixels of one or two images. Steps are the distances of rows in bytes. `_sfs`: the
// exact result is multiplied by 2^-scale, rounded to the nearest number, halves to even, and saturated.
#pragma once
#include "zel/core/operation.h"

ZEL_OPERATION(zelImgSub_16s_c1_sfs, TwoSourcesScaled<int16_t>);   // src2 - src1
ZEL_OPERATION(zelImgAbsDiff_16u_c1, TwoSources<uint16_t>);
ZEL_OPERATION(zelImgMul_32f_c1, TwoSources<float>);
