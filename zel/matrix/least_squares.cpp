#include <cfloat>
#include <cmath>

#include "zel/matrix/operations.h"
#include "zel/matrix/view.h"

using namespace zel;

// Column k of the decomposition holds, on and above the diagonal, R, and below it the vector v of the k-th
// reflection I - 2 v v' / (v' v), whose element k is 1. The last column of a square matrix needs none.
static int reflections(int width, int height) { return width < height ? width : width - 1; }

ZelStatus zelMatQrDecomp_32f(const float* src, int src_stride1, int src_stride2, float* v, float* dst,
                             int dst_stride1, int dst_stride2, int width, int height) {
    if (!src || !dst || !v) return zelStsNullPtrErr;
    if (width < 1 || height < 1) return zelStsSizeErr;
    if (!are_strides({src_stride1, src_stride2, dst_stride1, dst_stride2})) return zelStsStrideMatrixErr;
    if (width > height) return zelStsSizeMatchMatrixErr;

    const Matrix<const float> from{src, src_stride1, src_stride2};
    const Matrix<float> a{dst, dst_stride1, dst_stride2};
    for (int i = 0; i < height; ++i)
        for (int j = 0; j < width; ++j) a(i, j) = from(i, j);

    for (int k = 0; k < reflections(width, height); ++k) {
        double square = 0;
        for (int i = k; i < height; ++i) square += double{a(i, k)} * a(i, k);
        if (square < FLT_EPSILON) return zelStsDivByZeroErr;
        const double length = std::sqrt(square);
        const double scale = 1 / (a(k, k) > 0 ? a(k, k) + length : a(k, k) - length);

        double v_square = 1;
        for (int i = k + 1; i < height; ++i) {
            const double element = a(i, k) * scale;
            v_square += element * element;
            v[i] = static_cast<float>(element);
        }
        for (int j = k; j < width; ++j) {
            double along = a(k, j);
            for (int i = k + 1; i < height; ++i) along += double{a(i, j)} * v[i];
            along *= -2 / v_square;
            a(k, j) = static_cast<float>(a(k, j) + along);
            for (int i = k + 1; i < height; ++i) a(i, j) = static_cast<float>(a(i, j) + v[i] * along);
        }
        for (int i = k + 1; i < height; ++i) a(i, k) = v[i];
    }
    return zelStsNoErr;
}

ZelStatus zelMatQrBackSubst_32f(const float* qr, int qr_stride1, int qr_stride2, float* y, const float* b,
                                int b_stride, float* dst, int dst_stride, int width, int height) {
    if (!qr || !b || !dst || !y) return zelStsNullPtrErr;
    if (width < 1 || height < 1) return zelStsSizeErr;
    if (!are_strides({qr_stride1, qr_stride2, b_stride, dst_stride})) return zelStsStrideMatrixErr;
    if (width > height) return zelStsSizeMatchMatrixErr;

    const Matrix<const float> a{qr, qr_stride1, qr_stride2};
    const Vector<const float> right{b, b_stride};
    const Vector<float> x{dst, dst_stride};
    for (int i = 0; i < height; ++i) y[i] = right[i];

    for (int k = 0; k < reflections(width, height); ++k) {
        double v_square = 1, along = y[k];
        for (int i = k + 1; i < height; ++i) {
            v_square += double{a(i, k)} * a(i, k);
            along += double{a(i, k)} * y[i];
        }
        along *= -2 / v_square;
        y[k] = static_cast<float>(y[k] + along);
        for (int i = k + 1; i < height; ++i) y[i] = static_cast<float>(y[i] + a(i, k) * along);
    }
    for (int i = width - 1; i >= 0; --i) {
        double known = 0;
        for (int j = i + 1; j < width; ++j) known += double{a(i, j)} * x[j];
        x[i] = static_cast<float>((y[i] - known) / a(i, i));
    }
    return zelStsNoErr;
}

ZelStatus zelMatMulVec_32f(const float* matrix, int stride1, int stride2, int width, int height,
                           const float* vector, int vector_stride, int vector_length, float* dst,
                           int dst_stride) {
    if (!matrix || !vector || !dst) return zelStsNullPtrErr;
    if (vector_length < 1 || width < 1 || height < 1) return zelStsSizeErr;
    if (width != vector_length) return zelStsSizeMatchMatrixErr;
    if (!are_strides({stride1, stride2, vector_stride, dst_stride})) return zelStsStrideMatrixErr;

    const Matrix<const float> a{matrix, stride1, stride2};
    const Vector<const float> x{vector, vector_stride};
    const Vector<float> product{dst, dst_stride};
    for (int i = 0; i < height; ++i) {
        double sum = 0;
        for (int j = 0; j < width; ++j) sum += double{a(i, j)} * x[j];
        product[i] = static_cast<float>(sum);
    }
    return zelStsNoErr;
}
