#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "tests/support/noise.h"
#include "zel/matrix/operations.h"

namespace {
using Values = std::vector<float>;

Values random_values(int count, Noise& random) {
    Values values(count);
    for (float& value : values) value = random.sample<float>() / 1000;
    return values;
}

// The same elements `stride` elements apart
Values spread(const Values& values, int stride) {
    Values out(values.size() * stride, -77);
    for (size_t i = 0; i < values.size(); ++i) out[i * stride] = values[i];
    return out;
}

TEST(Matrix, DecompositionIsExactWhereItCanBe) {
    const struct { Values column, expected; } cases[] = {{{3, 4}, {-5, 0.5f}}, {{0, 2}, {2, -1}}};
    for (const auto& c : cases) {
        Values buffer(2), found(2);
        ASSERT_EQ(zelMatQrDecomp_32f(c.column.data(), 4, 4, buffer.data(), found.data(), 4, 4, 1, 2), 0);
        EXPECT_EQ(found, c.expected);
    }
}

// Solves A'A x = A'b: for well-conditioned A, exact enough in long double.
std::vector<long double> solved(const Values& a, const Values& b, int width, int height) {
    std::vector<std::vector<long double>> m(width, std::vector<long double>(width + 1));
    for (int i = 0; i < width; ++i)
        for (int y = 0; y < height; ++y) {
            for (int j = 0; j < width; ++j)
                m[i][j] += static_cast<long double>(a[y * width + i]) * a[y * width + j];
            m[i][width] += static_cast<long double>(a[y * width + i]) * b[y];
        }
    for (int k = 0; k < width; ++k)
        for (int i = 0; i < width; ++i) {
            const long double factor = m[i][k] / m[k][k];
            for (int j = k; i != k && j <= width; ++j) m[i][j] -= factor * m[k][j];
        }
    std::vector<long double> x(width);
    for (int i = 0; i < width; ++i) x[i] = m[i][width] / m[i][i];
    return x;
}

TEST(Matrix, LeastSquaresAreSolvedInAnyLayout) {
    Noise random;
    for (const auto& [width, height] :
         {std::pair{1, 1}, {1, 2}, {2, 2}, {3, 3}, {4, 4}, {6, 6}, {3, 5}, {4, 90}, {6, 200}, {8, 1200}}) {
        SCOPED_TRACE(testing::Message() << height << " x " << width);
        Values a = random_values(width * height, random);
        const Values b = random_values(height, random);
        for (int i = 0; i < width; ++i) a[i * width + i] += 8;   // far from singular
        const std::vector<long double> expected = solved(a, b, width, height);

        Values buffer(height), qr(a), x(width), product(height);
        const int row = 4 * width;
        ASSERT_EQ(zelMatQrDecomp_32f(qr.data(), row, 4, buffer.data(), qr.data(), row, 4, width, height), 0);
        ASSERT_EQ(
            zelMatQrBackSubst_32f(qr.data(), row, 4, buffer.data(), b.data(), 4, x.data(), 4, width, height),
            0);
        ASSERT_EQ(zelMatMulVec_32f(a.data(), row, 4, width, height, x.data(), 4, width, product.data(), 4),
                  0);
        for (int i = 0; i < width; ++i) EXPECT_NEAR(x[i], expected[i], 1e-5);
        for (int i = 0; i < height; ++i) {
            long double sum = 0;
            for (int j = 0; j < width; ++j) sum += expected[j] * a[i * width + j];
            EXPECT_NEAR(product[i], sum, 1e-5);
        }

        const Values wide = spread(a, 3);
        Values wide_qr(2 * a.size()), wide_x(5 * width), wide_product(2 * height);
        ASSERT_EQ(zelMatQrDecomp_32f(wide.data(), 3 * row, 12, buffer.data(), wide_qr.data(), 2 * row, 8,
                                     width, height),
                  0);
        ASSERT_EQ(zelMatQrBackSubst_32f(wide_qr.data(), 2 * row, 8, buffer.data(), spread(b, 2).data(), 8,
                                        wide_x.data(), 20, width, height),
                  0);
        ASSERT_EQ(zelMatMulVec_32f(wide.data(), 3 * row, 12, width, height, wide_x.data(), 20, width,
                                   wide_product.data(), 8),
                  0);
        for (int i = 0; i < width; ++i) EXPECT_EQ(x[i], wide_x[5 * i]);
        for (int i = 0; i < height; ++i) EXPECT_EQ(product[i], wide_product[2 * i]);
    }
}

TEST(Matrix, InverseTimesMatrixIsIdentity) {
    Noise random;
    float buffer;
    for (int n = 1; n <= 12; ++n)
        for (int round = 0; round < 20; ++round) {
            Values a = random_values(n * n, random);
            for (int i = 0; i < n; ++i) a[(i + round) % n * n + i] += 4;   // pivots off the diagonal, too
            Values inverse(2 * n * n), in_place(a);
            ASSERT_EQ(zelMatInvert_32f(a.data(), 4 * n, 4, &buffer, inverse.data(), 8 * n, 8, n), 0);
            ASSERT_EQ(zelMatInvert_32f(in_place.data(), 4 * n, 4, &buffer, in_place.data(), 4 * n, 4, n), 0);
            for (int i = 0; i < n * n; ++i) {
                double sum = 0;
                for (int k = 0; k < n; ++k) sum += double{a[i / n * n + k]} * inverse[2 * (k * n + i % n)];
                EXPECT_NEAR(sum, i / n == i % n, 1e-5) << "order " << n;
                EXPECT_EQ(inverse[2 * i], in_place[i]);
            }
            for (int i = 0; i < n; ++i) a[i] *= 0x1p20f;   // Rows may be of any size.
            ASSERT_EQ(zelMatInvert_32f(a.data(), 4 * n, 4, &buffer, a.data(), 4 * n, 4, n), 0);
            for (int i = 0; i < n * n; ++i)
                EXPECT_FLOAT_EQ(a[i] * (i % n ? 1 : 0x1p20f), inverse[2 * i]) << "order " << n;
        }
    const Values identity{1, 0, 0, 0, 1, 0, 0, 0, 1};
    Values same(9);
    ASSERT_EQ(zelMatInvert_32f(identity.data(), 12, 4, &buffer, same.data(), 12, 4, 3), 0);
    EXPECT_EQ(same, identity);
}

// Rows and columns that are the same but for rounding leave a determinant that isn't quite 0.
TEST(Matrix, SingularMatricesHaveNoInverse) {
    Noise random;
    float buffer;
    const auto expect_singular = [&](const Values& a, int n) {
        Values dst(n * n, 7);
        EXPECT_EQ(zelMatInvert_32f(a.data(), 4 * n, 4, &buffer, dst.data(), 4 * n, 4, n), zelStsSingularErr);
        EXPECT_EQ(dst, Values(n * n, 7)) << "order " << n;
    };
    for (int n = 2; n <= 12; ++n)
        for (int round = 0; round < 2000; ++round) {
            Values a = random_values(n * n, random);
            const float factor = round % 3 == 0 ? 0 : round % 3 == 1 ? 1 : random.sample<float>();
            const int from = round % n, to = (from + 1 + round / n % (n - 1)) % n;
            const bool rows = round % 2;
            for (int i = 0; i < n; ++i)
                a[rows ? to * n + i : i * n + to] = factor * a[rows ? from * n + i : i * n + from];
            expect_singular(a, n);
        }
    expect_singular({NAN, 0, 0, 0, 1, 0, 0, 0, 1}, 3);
    expect_singular({1e-39f}, 1);
    expect_singular({1e-30f, 0, 0, 1e-39f}, 2);

    Values large(9);
    large[0] = large[4] = large[8] = 0x1p43f;   // the determinant leaves single precision
    ASSERT_EQ(zelMatInvert_32f(large.data(), 12, 4, &buffer, large.data(), 12, 4, 3), 0);
    EXPECT_EQ(large[4], 0x1p-43f);
}

TEST(Matrix, RefusesInOrder) {
    float p[4] = {1, 2, 3, 4}, d[4] = {7, 7, 7, 7};
    const auto qr = [&](float* buffer, int stride, int width, int height) {
        return zelMatQrDecomp_32f(p, 8, stride, buffer, d, 8, 4, width, height);
    };
    EXPECT_EQ(qr(nullptr, 6, 0, 2), zelStsNullPtrErr);
    EXPECT_EQ(qr(p, 6, 0, 2), zelStsSizeErr);
    EXPECT_EQ(qr(p, 6, 2, 1), zelStsStrideMatrixErr);
    EXPECT_EQ(qr(p, 4, 2, 1), zelStsSizeMatchMatrixErr);
    const auto solve = [&](float* buffer, int stride, int width, int height) {
        return zelMatQrBackSubst_32f(p, 8, 4, buffer, p, 4, d, stride, width, height);
    };
    EXPECT_EQ(solve(nullptr, -4, 0, 2), zelStsNullPtrErr);
    EXPECT_EQ(solve(p, -4, 0, 2), zelStsSizeErr);
    EXPECT_EQ(solve(p, -4, 2, 1), zelStsStrideMatrixErr);
    EXPECT_EQ(solve(p, 4, 2, 1), zelStsSizeMatchMatrixErr);
    const auto multiply = [&](float* vector, int length, int stride) {
        return zelMatMulVec_32f(p, 8, 4, 2, 2, vector, stride, length, d, 4);
    };
    EXPECT_EQ(multiply(nullptr, 0, 0), zelStsNullPtrErr);
    EXPECT_EQ(multiply(p, 0, 0), zelStsSizeErr);
    EXPECT_EQ(multiply(p, 1, 0), zelStsSizeMatchMatrixErr);
    EXPECT_EQ(multiply(p, 2, 0), zelStsStrideMatrixErr);
    const auto invert = [&](float* buffer, int stride, int order) {
        return zelMatInvert_32f(p, 8, 4, buffer, d, 8, stride, order);
    };
    EXPECT_EQ(invert(nullptr, 5, 0), zelStsNullPtrErr);
    EXPECT_EQ(invert(p, 5, 0), zelStsSizeErr);
    EXPECT_EQ(invert(p, 5, 2), zelStsStrideMatrixErr);
    EXPECT_EQ(invert(p, 4, 20000), zelStsMemAllocErr);
    for (float untouched : d) EXPECT_EQ(untouched, 7);
}
}
