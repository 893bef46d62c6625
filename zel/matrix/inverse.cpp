#include <algorithm>
#include <cfloat>
#include <cmath>
#include <memory>

#include "zel/core/memory.h"
#include "zel/matrix/operations.h"
#include "zel/matrix/view.h"

using namespace zel;

// The square matrix consists of those columns of the given rows whose bits are set.
static double determinant(const double* const* rows, unsigned columns) {
    if (!columns) return 1;
    double sum = 0, sign = 1;
    for (int c = 0; columns >> c; ++c) {
        if (!(columns >> c & 1)) continue;
        sum += sign * rows[0][c] * determinant(rows + 1, columns & ~(1u << c));
        sign = -sign;
    }
    return sum;
}

static bool invert_by_cofactors(const double* a, double* inverse, int n, double threshold) {
    for (int row = 0; row < n; ++row) {
        const double* others[6];
        for (int i = 0, count = 0; i < n; ++i)
            if (i != row) others[count++] = a + i * n;
        for (int column = 0; column < n; ++column) {
            const double minor = determinant(others, ((1u << n) - 1) & ~(1u << column));
            inverse[column * n + row] = (row + column) % 2 ? -minor : minor;
        }
    }
    double whole = 0;
    for (int i = 0; i < n; ++i) whole += a[i] * inverse[i * n];
    if (std::abs(whole) < threshold) return false;
    std::for_each(inverse, inverse + n * n, [&](double& element) { element /= whole; });
    return true;
}

// Turns `a` into the identity, and with the same steps the identity into the inverse.
static bool invert_by_elimination(double* a, double* inverse, int64_t n, double threshold) {
    std::fill_n(inverse, n * n, 0.0);
    for (int64_t i = 0; i < n; ++i) inverse[i * n + i] = 1;
    double determinant = 1;
    for (int64_t k = 0; k < n; ++k) {
        int64_t best = k;
        for (int64_t i = k + 1; i < n; ++i)
            if (std::abs(a[i * n + k]) > std::abs(a[best * n + k])) best = i;
        const double pivot = a[best * n + k];
        determinant *= pivot;
        if (k < n - 1 ? std::abs(pivot) < threshold : std::abs(determinant) <= threshold) return false;
        for (double* m : {a, inverse}) {
            if (best != k) std::swap_ranges(m + k * n, m + (k + 1) * n, m + best * n);
            std::for_each(m + k * n, m + (k + 1) * n, [&](double& element) { element /= pivot; });
        }
        for (int64_t i = 0; i < n; ++i) {
            const double factor = a[i * n + k];
            if (i == k || factor == 0) continue;
            for (int64_t j = k; j < n; ++j) a[i * n + j] -= factor * a[k * n + j];
            for (int64_t j = 0; j < n; ++j) inverse[i * n + j] -= factor * inverse[k * n + j];
        }
    }
    return true;
}

ZelStatus zelMatInvert_32f(const float* src, int src_stride1, int src_stride2, float* buffer, float* dst,
                           int dst_stride1, int dst_stride2, int n) {
    if (!src || !dst || !buffer) return zelStsNullPtrErr;
    if (n < 1) return zelStsSizeErr;
    if (!are_strides({src_stride1, src_stride2, dst_stride1, dst_stride2})) return zelStsStrideMatrixErr;

    double small[2 * 6 * 6];
    std::unique_ptr<void, void (*)(void*)> large(nullptr, zelFree);
    const int64_t count = int64_t{n} * n, bytes = 2 * count * int64_t{sizeof(double)};
    if (n > 6) {
        if (bytes <= INT32_MAX) large.reset(zelMalloc(static_cast<int>(bytes)));
        if (!large) return zelStsMemAllocErr;
    }
    double *const a = n > 6 ? static_cast<double*>(large.get()) : small, *const inverse = a + count;
    const Matrix<const float> from{src, src_stride1, src_stride2};
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < n; ++j) a[int64_t{i} * n + j] = from(i, j);

    const double threshold = 2.0 * n * n * n * FLT_MIN;
    const bool found = n >= 3 && n <= 6 ? invert_by_cofactors(a, inverse, n, threshold)
                                        : invert_by_elimination(a, inverse, n, threshold);
    if (!found) return zelStsSingularErr;

    // Only what is about to be stored shows whether the matrix was singular but for rounding. Rows count
    // alike, whatever their size.
    std::transform(inverse, inverse + count, inverse, [](double x) { return static_cast<float>(x); });
    double* const size = a;   // the largest magnitude in each row: the copy is no longer needed
    for (int i = 0; i < n; ++i) {
        size[i] = 0;
        for (int j = 0; j < n; ++j) size[i] = std::max(size[i], std::abs(double{from(i, j)}));
    }
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < n; ++j) {
            double error = i == j ? -1 : 0;
            for (int k = 0; k < n; ++k) error += from(i, k) * inverse[int64_t{k} * n + j];
            if (!(std::abs(error) * size[j] < 0.001 * size[i])) return zelStsSingularErr;
        }
    const Matrix<float> to{dst, dst_stride1, dst_stride2};
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < n; ++j) to(i, j) = static_cast<float>(inverse[int64_t{i} * n + j]);
    return zelStsNoErr;
}
