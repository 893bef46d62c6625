#include "spare/sce_ipu.h"

#include <vector>

#include "core/box.h"
#include "core/error.h"
#include "engines/enhance/guided_filter.h"
#include "platform/parallel.h"

namespace {
constexpr int one = 2048;   // a gain of 1 in the maps

int saturated(int value) { return std::clamp(value, -32768, 32767); }

// Means of the (2 * radius + 1)^2 samples around each one, as near as the unit comes to them
template <class To, class From> Grid<To> box_filter_isp(const Grid<From>& from, int radius) {
    const int factor = radius == 1 ? 455 : radius == 2 ? 164 : 202, shift = radius == 4 ? 14 : 12;
    Grid<To> means({0, 0}, from.margin);
    means.samples = box_filtered<To>(
        Plane<const From>(from.samples), radius, [](int sample) { return sample; },
        [=](int sum, int) { return ko_qv_round_shift(sum * factor, shift); });
    return means;
}

// Each sample has a line of its own: a * sample / 4096 + b.
struct EdgeAwareLines {
    Grid<uint16_t> a, b;
};
EdgeAwareLines edge_aware_lines(const Grid<uint16_t>& plane, int radius, const SceNumbers::Edges& edges) {
    require(edges.thr0 <= edges.thr1, "The limits of an edge-aware filter are in the wrong order.");
    const ZelSize size{plane.samples->width - 2 * plane.margin, plane.samples->height - 2 * plane.margin};
    const auto grid = [&](const auto& formula) { return grid_of<uint16_t>(size, plane.margin, formula); };
    const Grid<uint16_t> mean = box_filter_isp<uint16_t>(plane, radius);
    const Grid<uint16_t> deviation = box_filter_isp<uint16_t>(
        grid([&](int x, int y) { return std::abs(mean.row(y)[x] - plane.row(y)[x]); }), radius);
    Grid<uint16_t> a = grid([&](int x, int y) {
        const uint16_t rise = edges.g1 - edges.g0;
        const int64_t slope = std::min<int64_t>(int64_t{mean.row(y)[x]} * rise + edges.g0, 4096);
        return std::clamp<int64_t>(slope * deviation.row(y)[x], edges.thr0, edges.thr1);
    });
    Grid<uint16_t> b = grid([&](int x, int y) {
        const int m = mean.row(y)[x];
        return std::max(m - rounded<12>(a.row(y)[x] * m), 0);
    });
    return {std::move(a), std::move(b)};
}
int on_line(int a, int b, int sample) { return std::min(rounded<12>(a * sample) + b, 255); }

// A row of the full plane between samples that lie 2^scale apart, in sixteenths
template <int scale> void upscale_row(const Grid<uint16_t>& grid, int y, int width, uint16_t* out) {
    constexpr int step = 1 << scale, unit = 16 / step;
    const uint16_t *const above = grid.row(y / step), *const below = grid.row(y / step + 1);
    const int down = y % step * unit;
    for (int x = 0; x < width; ++x) {
        const int i = x / step, across = x % step * unit;
        const int top = rounded<4>(above[i] * (16 - across) + above[i + 1] * across),
                  bottom = rounded<4>(below[i] * (16 - across) + below[i + 1] * across);
        out[x] = rounded<4>(top * (16 - down) + bottom * down);
    }
}

// Every sample whose column and row are multiples of 2^scale. Beyond the edges, the outermost ones repeat.
template <int scale> struct Sampled {
    Plane<const uint8_t> plane;
    ZelSize size = grid_size(plane.size(), scale);
    int operator()(int x, int y) const {
        return plane.nearest_row(y << scale)[std::clamp(x << scale, 0, plane.width - 1)];
    }
};

// What depends on samples far away, as in sce.cpp
struct Layers {
    EdgeAwareLines local, global;
    Grid<uint16_t> middle_gain, fine_gain;
};

Layers layers_of(Plane<const uint8_t> luma, const SceNumbers& n) {
    const Sampled<1> half{luma};
    const Sampled<3> eighth{luma};
    constexpr int near_margin = 5, margin = 14;   // Farther beyond the edges, nothing changes any more.
    EdgeAwareLines local = edge_aware_lines(grid_of<uint16_t>(half.size, near_margin, half), 2, n.local);
    const auto grid = [&](const auto& formula) { return grid_of<uint16_t>(eighth.size, margin, formula); };
    const Grid<uint16_t> near = grid([&](int x, int y) {
        return on_line(local.a.at(4 * x, 4 * y), local.b.at(4 * x, 4 * y), eighth(x, y));
    });
    EdgeAwareLines global = edge_aware_lines(near, 4, n.global);
    const Grid<uint16_t> far =
        grid([&](int x, int y) { return on_line(global.a.row(y)[x], global.b.row(y)[x], near.row(y)[x]); });

    // Middle detail is strengthened most in middle tones, and not at all beside highlights.
    const Grid<uint16_t> boost = grid([&](int x, int y) {
        for (int j = -1; j <= 1; ++j)
            for (int i = -1; i <= 1; ++i)
                if (!n.highlights_thr || n.tone[far.at(x + i, y + j)] > n.highlights_thr) return one;
        const int level = n.tone[far.row(y)[x]];
        return one + rounded<3>(level * (255 - level));
    });

    // Fine detail is strengthened by how much it deviates from its mean.
    const Grid<int16_t> detail = grid_of<int16_t>(eighth.size, margin, [&](int x, int y) {
        return saturated(rounded<10>((eighth(x, y) - near.row(y)[x]) * n.tone_gain[far.row(y)[x]]));
    });
    const Grid<int16_t> mean = box_filter_isp<int16_t>(detail, 2);
    const Grid<uint16_t> activity = box_filter_isp<uint16_t>(
        grid([&](int x, int y) { return std::abs(saturated(detail.row(y)[x] - mean.row(y)[x])); }), 2);
    Grid<uint16_t> fine_gain = grid([&](int x, int y) {
        return std::min(std::min<int>(activity.row(y)[x], n.de_thr_high) * n.de_slope, n.de_max_gain);
    });
    return {std::move(local), std::move(global), box_filter_isp<uint16_t>(boost, 1), std::move(fine_gain)};
}

void enhance_row(const Layers& layers, const SceNumbers& n, int y, const uint8_t* from, uint8_t* to,
                 int width) {
    std::vector<uint16_t> maps(6 * width);
    uint16_t* const map = maps.data();
    upscale_row<1>(layers.local.a, y, width, map);
    upscale_row<1>(layers.local.b, y, width, map + width);
    upscale_row<3>(layers.global.a, y, width, map + 2 * width);
    upscale_row<3>(layers.global.b, y, width, map + 3 * width);
    upscale_row<3>(layers.middle_gain, y, width, map + 4 * width);
    upscale_row<3>(layers.fine_gain, y, width, map + 5 * width);
    for (int x = 0; x < width; ++x) {
        const uint16_t* const at = map + x;
        const int near = on_line(at[0], at[width], from[x]),
                  far = on_line(at[2 * width], at[3 * width], near);
        const int fine = saturated(rounded<11>((from[x] - near) * at[5 * width])),
                  middle = saturated(rounded<11>((near - far) * at[4 * width]));
        const int detail = saturated(rounded<10>(saturated(fine + middle) * n.tone_gain[far]));
        to[x] = std::clamp(n.tone[far] + detail, 0, 255);
    }
}

void filter_plane(Plane<const uint8_t> from, const SceNumbers::Edges& edges, Plane<uint8_t> to) {
    const Sampled<1> half{from};
    const EdgeAwareLines lines = edge_aware_lines(grid_of<uint16_t>(half.size, 3, half), 1, edges);
    parallel_for(to.height, [&](int y) {
        std::vector<uint16_t> a(to.width), b(to.width);
        upscale_row<1>(lines.a, y, to.width, a.data());
        upscale_row<1>(lines.b, y, to.width, b.data());
        for (int x = 0; x < to.width; ++x) to.row(y)[x] = on_line(a[x], b[x], from.row(y)[x]);
    });
}

// Colours follow a part of luma's gain.
void saturate(const SceNumbers& n, const uint8_t* before, const uint8_t* after, uint8_t* colours, int count) {
    for (int i = 0; i < count; ++i) {
        const int source = before[2 * i];
        const int64_t ratio = ko_qv_round_shift(n.reciprocal[source] * after[2 * i], source < 128 ? 3 : 8);
        const int gain = std::min<int64_t>(rounded<10>((ratio + n.chroma_rest) * n.chroma_sat), 8191);
        for (uint8_t* const colour : {colours + 2 * i, colours + 2 * i + 1})
            *colour = std::clamp(rounded<10>((*colour - 128) * gain) + 128, 0, 255);
    }
}
}

void sce_ipu(const SceNumbers& numbers, Frame src, Nv12<uint8_t> dst) {
    const Layers layers = layers_of(src.luma, numbers);
    filter_colours(src, dst, [&](auto from, auto to) { filter_plane(from, numbers.chroma, to); });
    parallel_for(src.luma.height, [&](int y) {
        enhance_row(layers, numbers, y, src.luma.row(y), dst.luma.row(y), src.luma.width);
        if (y % 2 == 0 && y / 2 < dst.chroma.height)
            saturate(numbers, src.luma.row(y), dst.luma.row(y), dst.chroma.row(y / 2), dst.chroma.width / 2);
    });
}
