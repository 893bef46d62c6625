// The rest of the families in operations.h, which nothing calls: plain loops that trust their arguments.
#pragma once
#include <complex>

#include "zel/core/types.h"

void zelImgSet_16u_c3(const uint16_t values[3], uint16_t* dst, int dst_step, ZelSize roi);

// Adds to an image of floats, and rounds after each step. For 8u, 8s, 16u and 32f.
template <class Sample> struct ZelAccumulate {
    static void add(const Sample* src, int src_step, float* dst, int dst_step, ZelSize roi);
    static void add_square(const Sample* src, int src_step, float* dst, int dst_step, ZelSize roi);
    static void add_product(const Sample* src1, int src1_step, const Sample* src2, int src2_step, float* dst,
                            int dst_step, ZelSize roi);
    // dst += (src - dst) * weight
    static void approach(const Sample* src, int src_step, float* dst, int dst_step, ZelSize roi,
                         float weight);
};

// Vectors of `len` elements. `_sfs` as in operations.h
struct ZelComplex16s {
    int16_t re, im;
};
void zelVecSqr_8u_sfs(const uint8_t* src, uint8_t* dst, int len, int scale);
void zelVecSqr_16sc_sfs(const ZelComplex16s* src, ZelComplex16s* dst, int len, int scale);
void zelVecSqr_32fc(const std::complex<float>* src, std::complex<float>* dst, int len);
void zelVecSqr_64fc(const std::complex<double>* src, std::complex<double>* dst, int len);

// 1 if there were negative numbers, else 0. Their roots are 0, or NaN for floats.
template <class Source> using ScaledRoot = int(const Source* src, int16_t* dst, int len, int scale);
ScaledRoot<int16_t> zelVecSqrt_16s_sfs;
ScaledRoot<int32_t> zelVecSqrt_32s16s_sfs;
ScaledRoot<int64_t> zelVecSqrt_64s16s_sfs;
int zelVecSqrt_64f(const double* src, double* dst, int len);

void zelVecSqrt_16sc(const ZelComplex16s* src, ZelComplex16s* dst, int len);
void zelVecSqrt_32fc(const std::complex<float>* src, std::complex<float>* dst, int len);
void zelVecSqrt_64fc(const std::complex<double>* src, std::complex<double>* dst, int len);
