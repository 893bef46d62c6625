// Operations on vectors of `len` elements.
#pragma once
#include "zel/core/operation.h"

template <class Source, class Destination = Source>
using OneVector = ZelStatus(const Source* src, Destination* dst, int len);
OneVector<uint8_t> zelVecCopy_8u;
OneVector<int32_t> zelVecCopy_32s;
OneVector<float> zelVecCopy_32f;

template <class T> using FillVector = ZelStatus(T value, T* dst, int len);
ZEL_OPERATION(zelVecSet_8u, FillVector<uint8_t>);
ZEL_OPERATION(zelVecSet_32f, FillVector<float>);
ZEL_OPERATION(zelVecSet_64f, FillVector<double>);

ZEL_OPERATION(zelVecConvert_32s64f, OneVector<int32_t, double>);

// Times 2^-scale, rounded once, saturated. What a NaN becomes depends on the processor level.
template <class Source>
using ConvertVector = ZelStatus(const Source* src, int32_t* dst, int len, ZelRoundMode mode, int scale);
ZEL_OPERATION(zelVecConvert_64f32s_sfs, ConvertVector<double>);
ZEL_OPERATION(zelVecConvert_32f32s_sfs, ConvertVector<float>);
