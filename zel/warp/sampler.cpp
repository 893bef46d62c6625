#include "zel/warp/sampler.h"

#include <array>

#include "zel/warp/linear.h"

using namespace zel;

namespace {
// The samples along one axis that a pixel is mixed from
template <class Weight, int count> struct Taps {
    int at[count];
    Weight weight[count];
};

constexpr double up = 1e-7;   // a position just below a pixel is taken for that pixel

Taps<double, 1> nearest(double position, int) { return {{static_cast<int>(position + 0.5)}, {1}}; }
Taps<double, 1> nearest_even(double position, int) {
    return {{static_cast<int>(std::lrint(static_cast<float>(position)))}, {1}};
}

Taps<double, 2> linear(double position, int last) {
    const int cell = std::min(static_cast<int>(position + up), last - 1);
    return {{cell, cell + 1}, {1 - (position - cell), position - cell}};
}

// Of the polynomial through four samples; `s` is the distance from the first.
constexpr std::array<double, 4> cubic_weights(double s) {
    return {(s - 1) * (s - 2) * (s - 3) / -6, s * (s - 2) * (s - 3) / 2, s * (s - 1) * (s - 3) / -2,
            s * (s - 1) * (s - 2) / 6};
}
// The same in 1/16384, for every 1/512 of the way to the fourth
constexpr auto whole_cubic_weights = [] {
    std::array<std::array<int16_t, 4>, 3 * 512 + 1> table{};
    for (int i = 0; i <= 3 * 512; ++i)
        for (int k = 0; k < 4; ++k) {
            const double weight = cubic_weights(i / 512.0)[k] * 16384;
            table[i][k] = static_cast<int16_t>(weight < 0 ? weight - 0.5 : weight + 0.5);
        }
    return table;
}();
Taps<double, 4> cubic_taps(int first, double s) {
    const auto [a, b, c, d] = cubic_weights(s);
    return {{first, first + 1, first + 2, first + 3}, {a, b, c, d}};
}
Taps<int, 4> whole_cubic_taps(int first, double s) {
    const auto [a, b, c, d] = whole_cubic_weights[std::clamp(std::lrint(s * 512), 0l, 3 * 512l)];
    return {{first, first + 1, first + 2, first + 3}, {a, b, c, d}};
}

// At the edges, the four samples stay inside and the position moves away from their middle.
Taps<double, 4> cubic(double position, int last) {
    const int first = std::clamp(static_cast<int>(position + up) - 1, 0, last - 3);
    return cubic_taps(first, position - first);
}
Taps<int, 4> whole_cubic(double position, int last) {
    const float single = static_cast<float>(position);
    const int first = std::clamp(static_cast<int>(single) - 1, 0, last - 3);
    return whole_cubic_taps(first, single - first);
}

// At the edges, samples repeat.
Taps<double, 4> catmull_rom(double position, int last) {
    const int cell = static_cast<int>(position + up);
    const double t = position - cell;
    const auto inside = [last](int at) { return std::clamp(at, 0, last); };
    return {{inside(cell - 1), cell, inside(cell + 1), inside(cell + 2)},
            {((1 - t / 2) * t - 0.5) * t, (1.5 * t - 2.5) * t * t + 1, ((2 - 1.5 * t) * t + 0.5) * t,
             (t - 1) * t * t / 2}};
}

// Steps are in bytes.
template <class T, class Weight, int count> T mixed(const T* src, int64_t row_step, int64_t pixel_step,
                                                    const Taps<Weight, count>& across,
                                                    const Taps<Weight, count>& down) {
    if constexpr (count == 1) return *byte_offset(src, down.at[0] * row_step + across.at[0] * pixel_step);
    constexpr bool whole = std::is_integral_v<Weight>;
    Weight value = 0;
    for (int j = 0; j < count; ++j) {
        const T* const row = byte_offset(src, down.at[j] * row_step);
        Weight sum = 0;
        for (int i = 0; i < count; ++i)
            sum += across.weight[i] * *byte_offset(row, across.at[i] * pixel_step);
        if constexpr (whole) sum >>= 8;
        value += down.weight[j] * sum;
    }
    if constexpr (whole) value = (value + (1 << 19)) >> 20;
    return rounded_away<T>(value);
}

template <class T, auto taps> void write(const Sampler& s, int x, int y, int count) {
    const RowTransform to_source(s.to_source.c, y);
    const auto within = [](double position, int last) {   // NaN becomes 0
        return std::min(std::max(0.0, position), double(last));
    };
    const int last_column = s.src_size.width - 1, last_row = s.src_size.height - 1;
    for (int i = 0; i < count; ++i) {
        const Point p = to_source(double(x) + i);
        const auto across = taps(within(p.x, last_column), last_column),
                   down = taps(within(p.y, last_row), last_row);
        for (int k = 0; k < s.src.count; ++k)
            *s.dst.at<T>(k, int64_t{x} + i, y) =
                mixed(s.src.at<const T>(k, 0, 0), s.src.step, s.src.pixel, across, down);
    }
}
}

void Sampler::write(int x, int y, int count) const {
    const bool portable = zelDispatchLevel == zelCpuLevelPortable;
    if (layout_code == (zelWarp8u | zelWarpC1) && interpolation == zelInterLinear) {
        const ZelWarpSource whole{src.first[0], src.step, src_size.width - 1, src_size.height - 1};
        const auto& warp = affine ? zelWarpLinearAffine_8u : zelWarpLinearPerspective_8u;
        return warp(whole, to_source.c, x, y, dst.at<uint8_t>(0, x, y), count);
    }
    with_sample_type(layout_code, [&](auto sample) {
        using T = decltype(sample);
        switch (interpolation) {
            case zelInterNearest:
                return affine || portable ? ::write<T, nearest>(*this, x, y, count)
                                          : ::write<T, nearest_even>(*this, x, y, count);
            case zelInterLinear: return ::write<T, linear>(*this, x, y, count);
            case zelInterCubic:
                if constexpr (sizeof(T) == 1)
                    if (!portable) return ::write<T, whole_cubic>(*this, x, y, count);
                return ::write<T, cubic>(*this, x, y, count);
            default: return ::write<T, catmull_rom>(*this, x, y, count);
        }
    });
}

// From the last sample to the first, which shows where source and destination overlap.
template <class T, class Taps> static void sample_alike(const T* const* src, int src_step, int src_offset,
                                                        T* const* dst, int dst_offset, int count,
                                                        const Taps& across, const Taps& down) {
    for (int i = count - 1; i >= 0; --i)
        dst[i][dst_offset] = mixed(byte_offset(src[i], src_offset), src_step, sizeof(T), across, down);
}
void zelImgWarpSampleCubicFixed_8u(const uint8_t* src, int src_step, int tap_step, uint8_t* dst, int count,
                                   double x, double y) {
    const auto across = whole_cubic_taps(0, x), down = whole_cubic_taps(0, y);
    for (int i = 0; i < count; ++i) dst[i] = mixed(src + i, src_step, tap_step, across, down);
}
void zelImgWarpSampleCubicFixed_32f(const float* src, int src_step, int tap_step, float* dst, int count,
                                    float x, float y) {
    const auto across = cubic_taps(0, x + 1.0), down = cubic_taps(0, y + 1.0);
    for (int i = 0; i < count; ++i)
        dst[i] = mixed(src + i, src_step, tap_step * int64_t{sizeof(float)}, across, down);
}
void zelImgWarpSampleCubicFixedPtr_8u(const uint8_t* const* src, int src_step, int src_offset,
                                      uint8_t* const* dst, int dst_offset, int count, double x, double y) {
    sample_alike(src, src_step, src_offset, dst, dst_offset, count, whole_cubic_taps(0, x),
                 whole_cubic_taps(0, y));
}
void zelImgWarpSampleCubicFixedPtr_32f(const float* const* src, int src_step, int src_offset,
                                       float* const* dst, int dst_offset, int count, float x, float y) {
    sample_alike(src, src_step, src_offset, dst, dst_offset, count, cubic_taps(0, x + 1.0),
                 cubic_taps(0, y + 1.0));
}
