// Small matrices and vectors. A matrix has `height` rows of `width` elements; stride1 is the distance of its
// rows in bytes, stride2 that of the elements of a row. Sums are calculated in double precision.
//
// Statuses: zelStsStrideMatrixErr for strides that aren't positive multiples of an element,
// zelStsSizeMatchMatrixErr for sizes that don't go together.
#pragma once
#include "zel/core/operation.h"

// QR decomposition, in place or not, of a matrix that is at least as high as it is wide. `buffer` holds
// `height` elements. zelStsDivByZeroErr: a column is nearly zero; the columns before it are done.
ZelStatus zelMatQrDecomp_32f(const float* src, int src_stride1, int src_stride2, float* buffer, float* dst,
                             int dst_stride1, int dst_stride2, int width, int height);

// The x, `width` elements, for which |A x - b| is least, from the decomposition of A. `buffer` holds `height`
// elements. Where a square A is singular, x holds infinities or NaNs, and the status is zelStsNoErr.
ZelStatus zelMatQrBackSubst_32f(const float* qr, int qr_stride1, int qr_stride2, float* buffer,
                                const float* b, int b_stride, float* x, int x_stride, int width, int height);

ZelStatus zelMatMulVec_32f(const float* matrix, int stride1, int stride2, int width, int height,
                           const float* vector, int vector_stride, int vector_length, float* dst,
                           int dst_stride);

// In place or not. zelStsSingularErr: no inverse in single precision makes the identity of the matrix, and
// dst is as it was. `buffer` isn't used but must not be null.
ZelStatus zelMatInvert_32f(const float* src, int src_stride1, int src_stride2, float* buffer, float* dst,
                           int dst_stride1, int dst_stride2, int order);
