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

// The constant is on the right: src - value, src / value.
template <class T> using VectorAndConstant = ZelStatus(const T* src, T value, T* dst, int len);
ZEL_OPERATION(zelVecAddC_32f, VectorAndConstant<float>);
ZEL_OPERATION(zelVecSubC_32f, VectorAndConstant<float>);
ZEL_OPERATION(zelVecMulC_32f, VectorAndConstant<float>);
ZEL_OPERATION(zelVecDivC_32f, VectorAndConstant<float>);   // times the rounded reciprocal

template <class T> using TwoVectors = ZelStatus(const T* src1, const T* src2, T* dst, int len);
ZEL_OPERATION(zelVecAdd_32f, TwoVectors<float>);
ZEL_OPERATION(zelVecMul_32f, TwoVectors<float>);
ZEL_OPERATION(zelVecDiv_32f, TwoVectors<float>);   // src2 / src1; warns of divisors that are 0
ZEL_OPERATION(zelVecSqr_32f, OneVector<float>);
ZEL_OPERATION(zelVecSqrt_32f, OneVector<float>);   // warns of negative numbers
ZEL_OPERATION(zelVecAbs_32f, OneVector<float>);
ZEL_OPERATION(zelVecLn_32f, OneVector<float>);   // warns of negative numbers and zeros

// The product times 2^-scale, to the nearest integer, halves to even, saturated
ZEL_OPERATION(zelVecMulC_32s_sfs,
              ZelStatus(const int32_t* src, int32_t value, int32_t* dst, int len, int scale));

ZelStatus zelVecSortAscend_32f_i(float* src_dst, int len);   // NaNs go to the end

// The last bits of sums, norms and ramps depend on the processor level.
ZEL_OPERATION(zelVecSum_32f, ZelStatus(const float* src, int len, float* sum, ZelHint hint));
ZEL_OPERATION(zelVecNormL2_32f, ZelStatus(const float* src, int len, float* norm));
ZEL_OPERATION(zelVecNormDiffL2_32f, ZelStatus(const float* src1, const float* src2, int len, float* norm));

template <class T, class Parameter = T>
using Ramp = ZelStatus(T* dst, int len, Parameter offset, Parameter slope);
ZEL_OPERATION(zelVecRamp_32f, Ramp<float>);
ZEL_OPERATION(zelVecRamp_32s, Ramp<int32_t, double>);   // saturated
