// The loops of a linear resize: one brings a source row to the destination's width, the other mixes two such
// rows. They hold fixed-point numbers in 1/64 of a code, or floating-point numbers.
#pragma once
#include "zel/core/operation.h"

// out[i] lies between src[index[i]] and the sample behind it.
template <class Sample, class Weight, class Out>
using ResizeAcross = void(const Sample* src, const int32_t* index, const Weight* weights, Out* out,
                          int count);
template <class Row, class Weight, class Sample>
using ResizeDown = void(const Row* first, const Row* second, Weight weight, Sample* dst, int count);

ZEL_OPERATION(zelResizeAcrossFixed_8u, ResizeAcross<uint8_t, uint32_t, int16_t>);
ZEL_OPERATION(zelResizeDownFixed_8u, ResizeDown<int16_t, uint32_t, uint8_t>);
ZEL_OPERATION(zelResizeAcross_8u, ResizeAcross<uint8_t, float, float>);
ZEL_OPERATION(zelResizeDown_8u, ResizeDown<float, float, uint8_t>);
ZEL_OPERATION(zelResizeAcross_16u, ResizeAcross<uint16_t, float, float>);
ZEL_OPERATION(zelResizeDown_16u, ResizeDown<float, float, uint16_t>);
