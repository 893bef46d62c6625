#include "engines/enhance/guided_filter.h"

#include <array>
#include <cmath>

#include "core/error.h"
#include "core/vector_code.h"
#include "platform/parallel.h"

VECTOR_CODE static void mean_row(Plane<const uint16_t> plane, int y, int radius, uint16_t* to) {
    const double of_area = 1.0 / ((2 * radius + 1) * (2 * radius + 1));
    const std::vector<int> sums = box_sums(plane, y, radius, [](int v) { return v; });
    for (int x = 0; x < plane.width; ++x) to[x] = box_mean(sums[x], of_area);
}

static void mean(Grid<uint16_t>& grid, int radius) {
    Image<uint16_t> result(grid.samples->size());
    parallel_for(result->height,
                 [&](int y) { may_throw(mean_row)(grid.plane(), y, radius, result->row(y)); });
    grid.samples = std::move(result);
}

VECTOR_CODE static void find_lines(Plane<const uint8_t> guide, int y, int radius, int half_epsilon,
                                   uint16_t* a, uint16_t* b) {
    const double of_area = 1.0 / ((2 * radius + 1) * (2 * radius + 1));
    const std::vector<int> sums = box_sums(guide, y, radius, [](int v) { return v; }),
                           squares = box_sums(guide, y, radius, [](int v) { return v * v; });
    const int *const sum = sums.data(), *const square = squares.data();
    for (int x = 0; x < guide.width; ++x) {
        const int mean = box_mean(sum[x], of_area);
        const int half_variance = rounded<1>(std::max(box_mean(square[x], of_area) - mean * mean, 0));
        const int divisor = std::min(half_variance + half_epsilon, 65535);
        const int slope = to_nearest_even(half_variance * 32768.0 / std::max(divisor, 1));
        a[x] = slope;
        b[x] = std::max(mean - rounded<15>(slope * mean), 0);
    }
}

Lines::Lines(const Grid<uint8_t>& guide, int radius, int epsilon, bool mean_coefficients)
    : a(guide.samples->size(), 0), b(guide.samples->size(), 0) {
    a.margin = b.margin = guide.margin;
    const int half_epsilon = std::clamp(epsilon, 0, 65535) / 2;
    parallel_for(guide.samples->height, [&](int y) {
        may_throw(find_lines)(guide.plane(), y, radius, half_epsilon, a.samples->row(y), b.samples->row(y));
    });
    if (!mean_coefficients) return;
    mean(a, radius);
    mean(b, radius);
}

Lines lines_of(Plane<const uint8_t> plane, const GuidedFilterParams& params) {
    // So far the lines still change beyond the edges.
    const int margin = params.radius * (params.mean_coefficients ? 2 : 1) + 1;
    Grid<uint8_t> guide(grid_size(plane.size(), params.scale), margin);
    const auto source = [&](int i, int length) {
        return std::clamp(((i - margin) << params.scale) + ((1 << params.scale) - 1) / 2, 0, length - 1);
    };
    parallel_for(guide.samples->height, [&](int y) {
        const uint8_t* const from = plane.row(source(y, plane.height));
        uint8_t* const to = guide.samples->row(y);
        for (int x = 0; x < guide.samples->width; ++x) to[x] = from[source(x, plane.width)];
    });
    return Lines(guide, params.radius, params.epsilon, params.mean_coefficients);
}

template <int scale>
VECTOR_CODE void enlarge_row(const Grid<uint16_t>& grid, int y, int width, uint16_t* out) {
    if constexpr (scale == 0) {
        std::copy_n(grid.row(y), width, out);
    } else {
        // Sample k of f lies (2 * k + 1 - f) / (2 * f) samples of the grid beside one of them.
        constexpr int f = 1 << scale, whole = 2 * f;
        const int place = 2 * (y % f) + 1 - f, share = std::abs(place);
        const uint16_t *const near = grid.row(y / f), *const far = grid.row(y / f + (place < 0 ? -1 : 1));
        const int columns = (width + f - 1) / f;
        std::vector<int> down(columns + 2);
        for (int x = 0; x < columns + 2; ++x) down[x] = near[x - 1] * (whole - share) + far[x - 1] * share;
        const int* const at = down.data() + 1;
        const auto sample = [&](int i, int k) -> uint16_t {
            const int beside = 2 * k + 1 - f;
            return beside < 0 ? rounded<2 * scale + 2>(at[i] * (whole + beside) - at[i - 1] * beside)
                              : rounded<2 * scale + 2>(at[i] * (whole - beside) + at[i + 1] * beside);
        };
        for (int i = 0; i < width / f; ++i)
            for (int k = 0; k < f; ++k) out[i * f + k] = sample(i, k);
        for (int x = width / f * f; x < width; ++x) out[x] = sample(x / f, x % f);
    }
}
template void enlarge_row<1>(const Grid<uint16_t>&, int, int, uint16_t*);
template void enlarge_row<2>(const Grid<uint16_t>&, int, int, uint16_t*);
template void enlarge_row<3>(const Grid<uint16_t>&, int, int, uint16_t*);

// Puts detail back into a filtered row.
VECTOR_CODE static void add_detail(const GuidedFilterParams& params, const uint8_t* original,
                                   uint8_t* filtered, int width) {
    const float full = 255 * params.linear_gain;
    const int most = static_cast<int>(full);
    const int slope = static_cast<int>(full * 16.0 / (params.linear_thr1 - params.linear_thr0));
    for (int x = 0; x < width; ++x) {
        const int detail = original[x] - filtered[x];
        const int gain = std::min(rounded<4>((std::abs(detail) - params.linear_thr0) * slope), most);
        filtered[x] = std::clamp(filtered[x] + rounded<8>(detail * gain), 0, 255);
    }
}

void ko_qv_guided_filter_tiled(const GuidedFilterParams& params, Plane<const uint8_t> src,
                               Plane<uint8_t> dst) {
    constexpr int largest_radius = 90;   // beyond it, sums of squares leave 32 bits
    require(params.scale >= 0 && params.scale <= 3 && params.radius >= 0 && params.radius <= largest_radius,
            "The guided filter's size is not valid.");
    require(!params.linear_enable ||
                (params.linear_thr0 >= 0 && params.linear_thr0 < params.linear_thr1 &&
                 params.linear_thr1 <= 255 && params.linear_gain >= 0 && params.linear_gain < 16),
            "The guided filter's linear detail parameters are not valid.");
    const Lines lines = lines_of(src, params);
    const auto enlarge =
        std::array{enlarge_row<0>, enlarge_row<1>, enlarge_row<2>, enlarge_row<3>}[params.scale];
    parallel_for(src.height, [&](int y) {
        std::vector<uint16_t> slopes(src.width), offsets(src.width);
        enlarge(lines.a, y, src.width, slopes.data());
        enlarge(lines.b, y, src.width, offsets.data());
        std::vector<uint8_t> original;
        if (params.linear_enable) original.assign(src.row(y), src.row(y) + src.width);
        const uint16_t *const a = slopes.data(), *const b = offsets.data();
        const uint8_t* const from = src.row(y);
        uint8_t* const to = dst.row(y);
        for (int x = 0, width = src.width; x < width; ++x) to[x] = on_line(a[x], b[x], from[x]);
        if (params.linear_enable) add_detail(params, original.data(), to, src.width);
    });
}

// One row of lines at half the size, around which the samples of three rows lie.
VECTOR_CODE static void fixed_lines(Plane<const uint8_t> src, int row, int epsilon, uint16_t* a,
                                    uint16_t* b) {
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
    for (int x = 0; x < columns; ++x) {
        const int mean = to_nearest_even(static_cast<float>(sums[x] + sums[x + 1] + sums[x + 2]) * ninth);
        const int square =
            to_nearest_even(static_cast<float>(squares[x] + squares[x + 1] + squares[x + 2]) * third);
        const int half_variance = rounded<1>(std::max(square - mean * mean, 0)),
                  divisor = half_variance + epsilon / 2;
        const float slope =
            static_cast<float>(half_variance * 32768) / static_cast<float>(std::max(divisor, 1));
        a[x] = to_nearest_even(slope);
        b[x] = mean - rounded<15>(to_nearest_even(static_cast<float>(mean) * slope));
    }
}

void ko_qv_guided_filter_sfnr_sse(int epsilon, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    const int columns = src.width / 2, rows = src.height / 2;
    require(columns > 0 && rows > 0, "The plane is too small for the guided filter.");
    epsilon = std::clamp(epsilon, 0, 65535);
    parallel_for((src.height + 1) / 2, [&](int row) {
        std::vector<uint16_t> lines(4 * (columns + 1));
        uint16_t *const a = lines.data(), *const next_a = a + columns + 1, *const b = next_a + columns + 1,
                        *const next_b = b + columns + 1;
        may_throw(fixed_lines)(src, row, epsilon, a, b);
        may_throw(fixed_lines)(src, row + 1, epsilon, next_a, next_b);
        for (uint16_t* const line : {a, next_a, b, next_b}) line[columns] = line[columns - 1];
        for (int below = 0; below < 2 && 2 * row + below < src.height; ++below) {
            const uint8_t* const from = src.row(2 * row + below);
            uint8_t* const to = dst.row(2 * row + below);
            const auto between = [&](const uint16_t* here, const uint16_t* next, int x) {
                const int c = std::min(x / 2, columns - 1), right = std::min(c + x % 2, columns - 1);
                const uint16_t* const other = below ? next : here;
                return rounded<2>(here[c] + here[right] + other[c] + other[right]);
            };
            for (int x = 0; x < src.width; ++x)
                to[x] = on_line(between(a, next_a, x), between(b, next_b, x), from[x]);
        }
    });
}
