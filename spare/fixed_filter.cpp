#include "spare/fixed_filter.h"

#include <algorithm>
#include <vector>

#include "core/error.h"
#include "core/numbers.h"
#include "platform/parallel.h"

namespace {
// a * sample / 2^15 + b, and one more line at the end
struct RowOfLines {
    explicit RowOfLines(int columns) : a(columns + 1), b(columns + 1) {}
    std::vector<int> a, b;
};

RowOfLines find_lines(Plane<const uint8_t> src, int row, int epsilon) {
    constexpr float third = 1.0f / 3, ninth = 1.0f / 9;
    const int columns = src.width / 2, last = src.height / 2 * 2 - 1;
    const uint8_t* rows[3];
    for (int i = 0; i < 3; ++i) rows[i] = src.row(std::clamp(2 * (row + i - 1), 0, last));
    std::vector<int> sums(columns + 2), squares(columns + 2);
    for (int x = 0; x < columns; ++x) {
        const int above = rows[0][2 * x], here = rows[1][2 * x], below = rows[2][2 * x];
        sums[x + 1] = above + here + below;
        squares[x + 1] =
            to_nearest_even(static_cast<float>(above * above + here * here + below * below) * third);
    }
    sums[0] = sums[1], sums[columns + 1] = sums[columns];
    squares[0] = squares[1], squares[columns + 1] = squares[columns];
    RowOfLines lines(columns);
    for (int x = 0; x < columns; ++x) {
        const int mean = to_nearest_even(static_cast<float>(sums[x] + sums[x + 1] + sums[x + 2]) * ninth);
        const int square =
            to_nearest_even(static_cast<float>(squares[x] + squares[x + 1] + squares[x + 2]) * third);
        const int half_variance = rounded<1>(std::max(square - mean * mean, 0)),
                  divisor = half_variance + epsilon / 2;
        const float slope =
            static_cast<float>(half_variance * 32768) / static_cast<float>(std::max(divisor, 1));
        lines.a[x] = to_nearest_even(slope);
        lines.b[x] = mean - rounded<15>(to_nearest_even(static_cast<float>(mean) * slope));
    }
    lines.a[columns] = lines.a[columns - 1], lines.b[columns] = lines.b[columns - 1];
    return lines;
}
}

void ko_qv_guided_filter_sfnr_sse(const GuidedFilterParams& params, Plane<const uint8_t> src,
                                  Plane<uint8_t> dst) {
    require(params.scale == 1 && params.radius == 1 && !params.mean_coefficients && !params.linear_enable,
            "Bad configuration for SFNR filter");
    const int columns = src.width / 2;
    require(columns > 0 && src.height > 1, "The plane is too small for the guided filter.");
    const int epsilon = std::clamp(params.epsilon, 0, 65535);
    parallel_for((src.height + 1) / 2, [&](int row) {
        const RowOfLines here = find_lines(src, row, epsilon), next = find_lines(src, row + 1, epsilon);
        for (int below = 0; below < 2 && 2 * row + below < src.height; ++below) {
            const RowOfLines& other = below ? next : here;
            const uint8_t* const from = src.row(2 * row + below);
            uint8_t* const to = dst.row(2 * row + below);
            for (int x = 0; x < src.width; ++x) {
                const int left = std::min(x / 2, columns), right = std::min(x / 2 + x % 2, columns);
                const auto between = [&](const std::vector<int> RowOfLines::*part) {
                    return rounded<2>((here.*part)[left] + (here.*part)[right] + (other.*part)[left] +
                                      (other.*part)[right]);
                };
                to[x] =
                    std::min(rounded<15>(between(&RowOfLines::a) * from[x]) + between(&RowOfLines::b), 255);
            }
        }
    });
}
