// Smooths a plane but keeps its edges: around each sample, the result is a straight line over what is there.
#pragma once
#include "core/convert.h"
#include "core/grid.h"

struct GuidedFilterParams {
    int scale = 0;     // one line for each block of 2^scale x 2^scale samples; at most 3
    int radius = 1;    // in blocks; a box has at most 181 samples a side
    int epsilon = 0;   // more smooths more; in squared levels
    bool mean_coefficients = false;
    // Puts detail back: none at `linear_thr0`, `linear_gain` of it from `linear_thr1` on. Weaker detail is
    // turned around.
    bool linear_enable = false;
    int linear_thr0 = 0, linear_thr1 = 255;
    float linear_gain = 1;   // below 16
};

// The two planes may be one.
void ko_qv_guided_filter_tiled(const GuidedFilterParams& params, Plane<const uint8_t> src,
                               Plane<uint8_t> dst);

// Calls filter(src, dst) for U and for V, as planes of their own. The two pictures may be one.
template <class Filter> void filter_colours(Frame src, Nv12<uint8_t> dst, const Filter& filter) {
    const auto from = channels_of<const uint8_t>(src);
    const auto to = channels_of<uint8_t>(dst);
    parallel_for(2, [&](int i) {
        const Image<uint8_t> plane(from[1].size()), filtered(from[1].size());
        copy(from[1 + i], {plane, 1});
        filter(Plane<const uint8_t>(plane), Plane<uint8_t>(filtered));
        copy({filtered, 1}, to[1 + i]);
    });
}

// ko_qv_guided_filter_tiled in two steps, for callers that need the lines themselves. The samples around a
// block follow the line a * sample / 2^15 + b / 2^7.
struct Lines {
    Lines(Plane<const uint8_t> plane, const GuidedFilterParams& params);
    Grid<uint16_t> a, b;
};
void follow_lines(const Lines& lines, const GuidedFilterParams& params, Plane<const uint8_t> src,
                  Plane<uint8_t> dst);
inline float on_line(float a, float b, float sample) { return (a * sample + b * 256) / 32768; }

// The same kind of filter, where noise differs within the picture: it has an epsilon for each block of 4x4 or
// 8x8 samples, in units of 1 / epsilon_one, and a line for each 2x2 samples, by the 5x5 around the first of
// them. The grid has a margin of 1. The planes are distinct.
inline constexpr int epsilon_one = 16;
void smooth_by_epsilons(const Grid<uint16_t>& epsilons, int block, Plane<const uint8_t> src,
                        Plane<uint8_t> dst);
