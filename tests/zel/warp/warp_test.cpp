#include "zel/warp/warp.h"

#include <cmath>

#include "tests/support/every_level.h"
#include "zel/warp/operations.h"
#include "zel/warp/sampler.h"
#include "zel/warp/smooth_edge.h"

namespace {
using Coefficients = std::array<double, 9>;   // of both kinds of warps
struct Position {
    double x, y;
};
using Corners = std::array<Position, 4>;

// In a block of exactly its size: what reads or writes outside is found by the sanitizers.
struct Exact {
    explicit Exact(ZelSize size, uint8_t value = 0, int gap = 0, bool upside_down = false)
        : bytes((size.width + gap) * (size.height - 1) + size.width, value) {
        const int stride = size.width + gap;
        plane = {bytes.data(), size.width, size.height, stride};
        if (upside_down) plane = {plane.row(size.height - 1), size.width, size.height, -stride};
    }
    std::vector<uint8_t> bytes;
    Plane<uint8_t> plane;
};
Exact noise_plane(ZelSize size, int gap = 0, bool upside_down = false) {
    Exact exact(size, 0, gap, upside_down);
    Noise random(7);
    for (uint8_t& byte : exact.bytes) byte = random.sample<uint8_t>();
    return exact;
}
ZelRect whole(ZelSize size) { return {0, 0, size.width, size.height}; }

ZelStatus warp(bool affine, Plane<const uint8_t> src, ZelRect src_roi, Plane<uint8_t> dst, ZelRect dst_roi,
               const Coefficients& c, int interpolation = zelInterLinear) {
    double rows[3][3];
    memcpy(rows, c.data(), sizeof rows);
    const auto run = affine ? zelImgWarpAffine_8u_c1 : zelImgWarpPerspective_8u_c1;
    return run(src.data, src.size(), src.stride, src_roi, dst.data, dst.stride, dst_roi, rows, interpolation);
}
ZelStatus warp(bool affine, Plane<const uint8_t> src, ZelRect src_roi, const Corners& from,
               Plane<uint8_t> dst, ZelRect dst_roi, const Corners& to, int interpolation = zelInterLinear) {
    double src_quad[4][2], dst_quad[4][2];
    memcpy(src_quad, from.data(), sizeof src_quad);
    memcpy(dst_quad, to.data(), sizeof dst_quad);
    const auto run = affine ? zelImgWarpAffineQuad_8u_c1 : zelImgWarpPerspectiveQuad_8u_c1;
    return run(src.data, src.size(), src.stride, src_roi, src_quad, dst.data, dst.stride, dst_roi, dst_quad,
               interpolation);
}

Position source_of(const Coefficients& c, Position p) {
    const double w = c[6] * p.x + c[7] * p.y + c[8];
    return {(c[0] * p.x + c[1] * p.y + c[2]) / w, (c[3] * p.x + c[4] * p.y + c[5]) / w};
}
Corners sources_of(const Coefficients& c, const Corners& to) {
    return {source_of(c, to[0]), source_of(c, to[1]), source_of(c, to[2]), source_of(c, to[3])};
}

// The polynomial through the `taps` columns around x, of the one through as many rows around y
double interpolated(Plane<const uint8_t> src, Position p, int taps) {
    const auto weights = [taps](double position, int size, int& first) {
        first = std::clamp(int(position) - (taps / 2 - 1), 0, size - taps);
        std::array<double, 4> weight{1, 1, 1, 1};
        for (int i = 0; i < taps; ++i)
            for (int j = 0; j < taps; ++j)
                if (j != i) weight[i] *= (position - first - j) / (i - j);
        return weight;
    };
    int column, row;
    const auto across = weights(p.x, src.width, column), down = weights(p.y, src.height, row);
    double sum = 0;
    for (int j = 0; j < taps; ++j)
        for (int i = 0; i < taps; ++i) sum += down[j] * across[i] * src.row(row + j)[column + i];
    return std::clamp(sum, 0.0, 255.0);
}

// How far a pixel lies inside a convex quadrangle
double depth(const Corners& quad, double x, double y) {
    double least = HUGE_VAL, most = -HUGE_VAL;
    for (int i = 0; i < 4; ++i) {
        const Position a = quad[i], b = quad[(i + 1) % 4];
        const double distance =
            ((b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x)) / std::hypot(b.x - a.x, b.y - a.y);
        least = std::min(least, distance), most = std::max(most, distance);
    }
    return std::max(least, -most);
}

TEST_P(EveryLevel, WarpsWriteWhatTheSourceRegionCovers) {
    Noise random(3);
    const auto uniform = [&](double least, double most) {
        return least + (most - least) * (random.sample<double>() + 1000) / 2000;
    };
    int done = 0;
    for (int round = 0; round < 1500; ++round) {
        const bool affine = round % 2, by_quads = round % 4 / 2, upside_down = affine && round % 3 == 0;
        const int interpolation = std::array{zelInterLinear, zelInterNearest, zelInterCubic}[round % 5 % 3];
        const Exact src = noise_plane({61, 43}, round % 7, upside_down);
        Exact dst({70, 50}, 0xA5, round % 6, upside_down);
        const double angle = uniform(-0.6, 0.6), scale = uniform(0.6, 1.6), bend = affine ? 0 : 0.015;
        const Coefficients c{scale * std::cos(angle), -scale * std::sin(angle), uniform(-20, 30),
                             scale * std::sin(angle), scale * std::cos(angle),  uniform(-20, 20),
                             uniform(-bend, bend),    uniform(-bend, bend),     1};
        const ZelRect src_roi{int(uniform(0, 20)), int(uniform(0, 20)), int(uniform(2, 60)),
                              int(uniform(2, 60))},
            dst_roi{int(uniform(0, 20)), int(uniform(0, 20)), int(uniform(1, 50)), int(uniform(1, 30))};
        Corners to{{{uniform(-9, 30), uniform(-9, 20)},
                    {uniform(40, 80), uniform(-9, 20)},
                    {uniform(40, 80), uniform(30, 60)},
                    {uniform(-9, 30), uniform(30, 60)}}};
        if (round % 8 < 4) std::swap(to[1], to[3]);
        const ZelStatus status =
            by_quads
                ? warp(affine, src.plane, src_roi, sources_of(c, to), dst.plane, dst_roi, to, interpolation)
                : warp(affine, src.plane, src_roi, dst.plane, dst_roi, c, interpolation);
        if (status == zelStsCoeffErr || status == zelStsQuadErr) continue;
        ASSERT_GE(status, 0);
        ++done;
        const double right = std::min(src_roi.x + src_roi.width, 61) - 1,
                     bottom = std::min(src_roi.y + src_roi.height, 43) - 1;
        for (int y = 0; y < 50; ++y)
            for (int x = 0; x < 70; ++x) {
                const Position p = source_of(c, {double(x), double(y)});
                const double inside = std::min({p.x - src_roi.x, right - p.x, p.y - src_roi.y, bottom - p.y,
                                                by_quads ? depth(to, x, y) : HUGE_VAL});
                const bool in_region = x >= dst_roi.x && y >= dst_roi.y && x < dst_roi.x + dst_roi.width &&
                                       y < dst_roi.y + dst_roi.height;
                if (!in_region || inside < -0.001) continue;
                uint8_t& found = dst.plane.row(y)[x];
                if (inside > 0.001) {
                    const bool truncates =
                        !affine && interpolation == zelInterLinear && GetParam() > zelCpuLevelPortable;
                    const double most = truncates ? 0.1 : interpolation == zelInterCubic ? 1.1 : 0.6;
                    const double least = truncates ? -1.1 : -most;
                    if (interpolation == zelInterNearest) {
                        if (std::abs(p.x - std::floor(p.x) - 0.5) > 1e-4 &&
                            std::abs(p.y - std::floor(p.y) - 0.5) > 1e-4)
                            ASSERT_EQ(found, src.plane.row(std::lround(p.y))[std::lround(p.x)]);
                    } else {
                        const double error =
                            found - interpolated(src.plane, p, interpolation == zelInterCubic ? 4 : 2);
                        ASSERT_TRUE(error >= least && error <= most)
                            << round << ": " << x << ", " << y << " is off by " << error;
                    }
                }
                found = 0xA5;
            }
        ASSERT_EQ(dst.bytes, std::vector<uint8_t>(dst.bytes.size(), 0xA5)) << round;
    }
    EXPECT_GT(done, 1000);
}

TEST_P(EveryLevel, WholePixelsMoveExactly) {
    const Exact src = noise_plane({300, 20});
    for (bool affine : {false, true})
        for (int interpolation : {zelInterNearest, zelInterLinear, zelInterCubic})
            for (int shift : {0, 3}) {
                const Coefficients c{1, 0, double(shift), 0, 1, double(shift), 0, 0, 1};
                const Corners all{{{0, 0}, {299, 0}, {299, 19}, {0, 19}}};
                Exact dst({300, 20}), by_quads({300, 20});
                ASSERT_EQ(
                    warp(affine, src.plane, whole({300, 20}), dst.plane, whole({300, 20}), c, interpolation),
                    0);
                ASSERT_EQ(warp(affine, src.plane, whole({300, 20}), sources_of(c, all), by_quads.plane,
                               whole({300, 20}), all, interpolation),
                          0);
                for (int y = 0; y < 20; ++y)
                    for (int x = 0; x < 300; ++x)
                        ASSERT_EQ(dst.plane.row(y)[x], x + shift < 300 && y + shift < 20
                                                           ? src.plane.row(y + shift)[x + shift]
                                                           : 0);
                EXPECT_EQ(dst.bytes, by_quads.bytes);
            }
}

// A pixel belongs to its position alone, not to the piece that it is written with.
TEST_P(EveryLevel, PiecesMakeTheWhole) {
    const ZelSize size{400, 90};
    const Exact src = noise_plane(size);
    const Coefficients c{0.99, 0.02, -3, -0.02, 1.01, 2, 1e-4, -1e-4, 1};
    const Corners to{{{-3, 5}, {380, -8}, {420, 80}, {20, 95}}};
    for (bool affine : {false, true})
        for (bool by_quads : {false, true})
            for (int interpolation : {zelInterNearest, zelInterLinear, zelInterCubic}) {
                const auto run = [&](Plane<uint8_t> dst, ZelRect roi) {
                    return by_quads ? warp(affine, src.plane, whole(size), sources_of(c, to), dst, roi, to,
                                           interpolation)
                                    : warp(affine, src.plane, whole(size), dst, roi, c, interpolation);
                };
                Exact at_once(size), in_pieces(size);
                ASSERT_GE(run(at_once.plane, whole(size)), 0);
                for (int y = 0; y < 90; y += 37)
                    for (int x = 0; x < 400; x += 111)
                        ASSERT_GE(run(in_pieces.plane, {x, y, std::min(111, 400 - x), std::min(37, 90 - y)}),
                                  0);
                ASSERT_EQ(at_once.bytes, in_pieces.bytes);
            }
}

TEST_P(EveryLevel, QuadrangleTilesMakeThePlane) {
    const ZelSize size{1100, 600};
    Exact src = noise_plane(size);
    for (uint8_t& byte : src.bytes) byte |= 4;   // pixels left out are 0
    for (bool affine : {false, true}) {
        const double bend = affine ? 0 : 1e-6;
        const Coefficients c{0.9995, 0.01, 3.3, -0.01, 0.9995, -2.1, bend, -bend, 1};
        Exact at_once(size), in_tiles(size);
        ASSERT_EQ(warp(affine, src.plane, whole(size), at_once.plane, whole(size), c), 0);
        for (int y = 0; y < size.height; y += 512)
            for (int x = 0; x < size.width; x += 512) {
                const ZelRect tile{x, y, std::min(512, size.width - x), std::min(512, size.height - y)};
                const double left = x, top = y, right = x + tile.width - 1, bottom = y + tile.height - 1;
                const Corners to{{{left, top}, {right, top}, {right, bottom}, {left, bottom}}};
                ASSERT_EQ(warp(affine, src.plane, whole(size), sources_of(c, to), in_tiles.plane, tile, to),
                          0);
            }
        for (size_t i = 0; i < src.bytes.size(); ++i)
            ASSERT_NEAR(at_once.bytes[i], in_tiles.bytes[i], 1) << i % size.width << ", " << i / size.width;
    }
}

// Magnified, so that positions on the edge of the source are only almost there once they were rounded
TEST_P(EveryLevel, TheEdgeOfTheSourceIsShown) {
    const Exact src({90, 20}, 200);
    for (bool affine : {false, true})
        for (int width = 20; width < 90; ++width)
            for (int scale = 2; scale < 8; ++scale) {
                const double right = width - 1;
                const Corners to{{{0, 0}, {right, 0}, {right, 19}, {0, 19}}};
                const double part = 1.0 / scale;
                const Coefficients c{part, 0, -1, 0, part, -1, 0, 0, 1};
                Exact dst({width, 20});
                ASSERT_EQ(warp(affine, src.plane, whole({90, 20}), sources_of(c, to), dst.plane,
                               whole({width, 20}), to),
                          0);
                for (int y = 0; y < 20; ++y)
                    for (int x = 0; x < width; ++x)
                        ASSERT_EQ(dst.plane.row(y)[x], x >= scale && y >= scale ? 200 : 0)
                            << width << ", " << scale << ": " << x << ", " << y;
            }
}

// Sides that lie on a row or a column of pixels, but for rounding
TEST_P(EveryLevel, RoundingLosesNoRow) {
    const double cosine = std::cos(M_PI), sine = std::sin(M_PI), bend = 1 / (3 + 1e-8);
    const struct {
        ZelSize size;
        Coefficients c;
    } cases[] = {
        {{9, 9}, {0.4, 0, 0, 0, 0.4, 0, 0, 0, 1}},                    // magnified
        {{7, 8}, {cosine, -sine, 6, sine, cosine, 7, 0, 0, 1}},       // turned by 180 degrees
        {{64, 48}, {0.25, 0, 0, 0, 0.25, -2.25, -0.004, 0.001, 1}},   // magnified, in perspective
        {{4, 4}, {1, 0, 0, 3 * bend, 1, -6, bend, 0, 1}},             // a side that ends close to the horizon
    };
    for (const auto& [size, c] : cases)
        for (bool affine : {false, true}) {
            if (affine && c[6] != 0) continue;
            const Exact src(size, 200);
            Exact dst({90, 40});
            ASSERT_EQ(warp(affine, src.plane, whole(size), dst.plane, whole({90, 40}), c), 0);
            for (int y = 0; y < 40; ++y)
                for (int x = 0; x < 90; ++x) {
                    const Position p = source_of(c, {double(x), double(y)});
                    const double inside = std::min({p.x, size.width - 1 - p.x, p.y, size.height - 1 - p.y});
                    ASSERT_EQ(dst.plane.row(y)[x], inside > -1e-7 ? 200 : 0)
                        << size.width << " columns: " << x << ", " << y;
                }
        }

    // The fourth vertex of an affine warp follows from the others: it lies on row 26.
    const Exact src({9, 24}, 200);
    Exact dst({40, 28});
    ASSERT_EQ(warp(true, src.plane, whole({9, 24}), {{{0, 0}, {8, 0}, {8, 23}, {0, 23}}}, dst.plane,
                   whole({40, 28}), {{{7, 0}, {38, 0}, {38, 26}, {7, 27}}}),
              zelStsAffineQuadChanged);
    EXPECT_EQ(dst.plane.row(26)[20], 200);

    // Nor does smoothing take such a side for a slanted one.
    const Exact noise = noise_plane({9, 9});
    Exact plain({9, 9}), smooth({9, 9});
    const Corners from{{{0, 0}, {8, 0}, {8, 8}, {0, 8}}},
        to{{{0, 1e-12}, {8, 2e-12}, {8, 8 - 1e-12}, {0, 8}}};
    for (Exact* made : {&plain, &smooth})
        ASSERT_EQ(warp(false, noise.plane, whole({9, 9}), from, made->plane, whole({9, 9}), to,
                       zelInterLinear | (made == &smooth ? zelInterSmoothEdge : 0)),
                  0);
    EXPECT_EQ(plain.bytes, smooth.bytes);
}

// The corner of the source opposite the first lies on the horizon, or beside it by rounding.
TEST_P(EveryLevel, SourcesMayReachTheHorizon) {
    for (int side : {4, 6, 7, 10})
        for (double scale : {0.1, 0.3, 0.4, 1.6}) {
            const double last = side - 1, bend = scale / (2 * last);
            const Coefficients c{scale, 0, 0, 0, scale, 0, bend, bend, 1};
            const Exact src({side, side}, 200);
            Exact dst({90, 90});
            ASSERT_EQ(warp(false, src.plane, whole({side, side}), dst.plane, whole({90, 90}), c), 0);
            for (int y = 0; y < 90; ++y)
                for (int x = 0; x < 90; ++x) {
                    const Position p = source_of(c, {double(x), double(y)});
                    const double inside = last - std::max(p.x, p.y);
                    if (std::abs(inside) > 0.001)
                        ASSERT_EQ(dst.plane.row(y)[x], inside > 0 ? 200 : 0)
                            << side << ", " << scale << ": " << x << ", " << y;
                }
        }
}

TEST_P(EveryLevel, RoundingFollowsTheLevel) {
    const int group = GetParam() == 0 ? 0 : GetParam() < 6 ? 1 : 2;
    const struct {
        int interpolation;
        double position;
        int first;   // column of the samples
        std::vector<uint8_t> samples;
        int perspective[3], affine[3];   // at level 0, 1 to 5, and 6
    } cases[] = {
        {zelInterNearest, 2.5, 2, {1, 2}, {2, 1, 1}, {2, 2, 2}},
        {zelInterLinear, 0.5, 0, {10, 13}, {12, 11, 11}, {12, 12, 12}},
        {zelInterLinear, 1000.30001, 1000, {0, 255}, {77, 76, 76}, {77, 76, 76}},
        {zelInterLinear, 0.4999994, 0, {187, 200}, {193, 193, 193}, {193, 194, 193}},
        {zelInterCubic, 1.3, 0, {10, 20, 40, 80}, {24, 25, 25}, {24, 25, 25}},
        {zelInterCubic, 1.400390625, 0, {132, 117, 37, 218}, {75, 74, 74}, {75, 74, 74}},
    };
    for (const auto& c : cases) {
        Exact src({1010, 4}), dst({1, 1});
        for (int y = 0; y < 4; ++y) std::copy(c.samples.begin(), c.samples.end(), src.plane.row(y) + c.first);
        for (bool affine : {false, true}) {
            ASSERT_EQ(warp(affine, src.plane, whole({1010, 4}), dst.plane, {0, 0, 1, 1},
                           {1, 0, c.position, 0, 1, 1, 0, 0, 1}, c.interpolation),
                      0);
            EXPECT_EQ(dst.bytes[0], (affine ? c.affine : c.perspective)[group]) << c.position;
        }
    }
    if (group) return;
    // Half way between two rows and just before a column: the samples of its other side decide.
    const uint8_t samples[2][3] = {{30, 10, 50}, {30, 11, 50}};
    for (bool affine : {false, true}) {
        Exact dst({1, 1});
        ASSERT_EQ(warp(affine, {samples[0], 3, 2, 3}, whole({3, 2}), dst.plane, {0, 0, 1, 1},
                       {1, 0, 1 - 5e-8, 0, 1, 0.5, 0, 0, 1}),
                  0);
        EXPECT_EQ(dst.bytes[0], 10);
    }
}

// Sides run from (10, 0) to (20, 5) and on to (22.5, 15); the others are straight.
TEST_P(EveryLevel, SlantedEdgesAreSmoothed) {
    const struct {
        int x, y, value;
    } blended[] = {{11, 0, 150}, {13, 1, 150},  {12, 0, 100}, {12, 1, 200}, {21, 6, 125},
                   {21, 8, 175}, {23, 14, 125}, {9, 5, 100},  {15, 16, 100}};
    const Exact src({40, 30}, 200);
    Corners quad{{{10, 0}, {20, 5}, {22.5, 15}, {10, 15}}};
    for (bool clockwise : {true, false}) {
        if (!clockwise) std::swap(quad[1], quad[3]);
        for (int interpolation : {zelInterNearest, zelInterCubic}) {
            Exact plain({40, 30}, 100), smooth({40, 30}, 100), part({40, 30}, 100);
            const auto run = [&](Exact& dst, ZelRect region, int edges) {
                return warp(false, src.plane, whole({40, 30}), quad, dst.plane, region, quad,
                            interpolation | edges);
            };
            ASSERT_EQ(run(plain, whole({40, 30}), 0), 0);
            ASSERT_EQ(run(smooth, whole({40, 30}), zelInterSmoothEdge), 0);
            for (const auto& b : blended)
                EXPECT_EQ(smooth.plane.row(b.y)[b.x], b.value) << b.x << ", " << b.y;
            ASSERT_EQ(run(part, {0, 1, 21, 20}, zelInterSmoothEdge), 0);
            for (int y = 0; y < 30; ++y)
                for (int x = 0; x < 40; ++x) {
                    if (plain.plane.row(y)[x] == 200) EXPECT_EQ(smooth.plane.row(y)[x], 200);
                    EXPECT_EQ(part.plane.row(y)[x], x < 21 && y > 0 ? smooth.plane.row(y)[x] : 100);
                }
        }
    }
    // Where the source region cuts the quadrangle, the edge stays as it is.
    Exact cut({40, 30}, 100);
    ASSERT_EQ(warp(false, src.plane, {0, 0, 22, 30}, quad, cut.plane, whole({40, 30}), quad,
                   zelInterLinear | zelInterSmoothEdge),
              0);
    EXPECT_EQ(cut.plane.row(0)[11], 100);
}

double picture(int channel, double x, double y) { return 10 + 12 * channel + 2 * x + y + x * y; }

// An image with samples and layout of any kind
template <class T> struct Any {
    static constexpr ZelSize size{16, 12};
    static constexpr int channels[] = {1, 3, 4, 3, 4, 4};

    explicit Any(int layout_index)
        : layout(layout_index),
          planar(layout == zelWarpP3 || layout == zelWarpP4),
          samples(channels[layout] * size.width * size.height, T(77)) {
        for (int k = 0; k < 4; ++k) planes[k] = samples.data() + k * size.width * size.height;
    }
    T& at(int channel, int x, int y) {
        const int i = y * size.width + x;
        return planar ? planes[channel][i] : samples[i * channels[layout] + channel];
    }
    void* data() { return planar ? static_cast<void*>(planes) : samples.data(); }
    int step() const { return size.width * int{sizeof(T)} * (planar ? 1 : channels[layout]); }

    int layout;
    bool planar;
    std::vector<T> samples;
    T* planes[4];
};

template <class T> void expect_picture(int type) {
    const double scale = sizeof(T) == 1 ? 1 : 200, tolerance = sizeof(T) == 1          ? 1.1
                                                               : std::is_integral_v<T> ? 0.501
                                                                                       : 0.01;
    const ZelRect inner{2, 2, 12, 8};   // Catmull-Rom repeats samples at the edges
    for (int layout = 0; layout < 6; ++layout)
        for (int interpolation : {zelInterNearest, zelInterLinear, zelInterCubic, zelInterCubicBC})
            for (bool affine : {false, true}) {
                SCOPED_TRACE(testing::Message() << "type " << type << ", layout " << layout
                                                << ", interpolation " << interpolation << ", " << affine);
                const double bend = affine ? 0 : 0.01;
                const Coefficients c{0.9, 0.1, 1.2345, -0.1, 0.8, 2.3456, bend, -bend, 1};
                double rows[3][3];
                memcpy(rows, c.data(), sizeof rows);
                Any<T> src(layout), dst(layout);
                const int channels = layout == zelWarpAC4 ? 3 : Any<T>::channels[layout];
                for (int k = 0; k < channels; ++k)
                    for (int y = 0; y < 12; ++y)
                        for (int x = 0; x < 16; ++x) src.at(k, x, y) = T(scale * picture(k, x, y));
                const zel::WarpSource from{src.data(), src.size, src.step(), inner};
                const zel::WarpDestination to{dst.data(), dst.step(), whole(dst.size)};
                ASSERT_EQ(affine ? zelImgWarpAffineBody(from, to, type | layout, rows, interpolation)
                                 : zelImgWarpPerspectiveBody(from, to, type | layout, rows, interpolation),
                          0);
                for (int y = 0; y < 12; ++y)
                    for (int x = 0; x < 16; ++x) {
                        Position p = source_of(c, {double(x), double(y)});
                        const bool inside = p.x >= 2 && p.x <= 13 && p.y >= 2 && p.y <= 9;
                        if (interpolation == zelInterNearest) p = {std::round(p.x), std::round(p.y)};
                        for (int k = 0; k < channels; ++k)
                            ASSERT_NEAR(dst.at(k, x, y), inside ? scale * picture(k, p.x, p.y) : 77,
                                        inside ? tolerance : 0);
                        if (layout == zelWarpAC4) ASSERT_EQ(dst.at(3, x, y), 77);
                    }
            }
}
TEST_P(EveryLevel, EveryTypeAndLayoutIsWarped) {
    expect_picture<uint8_t>(zelWarp8u);
    expect_picture<uint16_t>(zelWarp16u);
    expect_picture<float>(zelWarp32f);
    expect_picture<double>(zelWarp64f);
}

TEST_P(EveryLevel, SmallSourcesTakeASimplerInterpolation) {
    const struct {
        ZelSize size;
        int asked, taken;
    } cases[] = {{{3, 9}, zelInterCubic, zelInterLinear}, {{1, 9}, zelInterLinear, zelInterNearest}};
    const Coefficients up{1, 0, 0, 0, 1, 0.3, 0, 0, 1};
    for (const auto& [size, asked, taken] : cases) {
        const Exact src = noise_plane(size);
        Exact found(size), expected(size);
        ASSERT_EQ(warp(false, src.plane, whole(size), found.plane, whole(size), up, asked), 0);
        ASSERT_EQ(warp(false, src.plane, whole(size), expected.plane, whole(size), up, taken), 0);
        EXPECT_EQ(found.bytes, expected.bytes) << size.width << " columns";
    }
}

TEST_P(EveryLevel, NearestSamplesKeepTheirBits) {
    const float src[2][2]{{-0.0f, std::nanf("5")}, {-std::nanf("6"), 1e-45f}};
    const double there[2][3]{{1, 0, 0}, {0, 1, 0}};
    float dst[2][2]{};
    ASSERT_EQ(zelImgWarpAffineBody({src, {2, 2}, 8, whole({2, 2})}, {dst, 8, whole({2, 2})},
                                   zelWarp32f | zelWarpC1, there, zelInterNearest),
              0);
    EXPECT_EQ(memcmp(src, dst, sizeof src), 0);
}

TEST_P(EveryLevel, CatmullRomRepeatsTheEdges) {
    double ramp[10], out[10]{};
    for (int x = 0; x < 10; ++x) ramp[x] = 10 * x;
    const struct {
        double position, value;
    } cases[] = {{1.25, 12.5}, {0.25, 1.796875}, {8.5, 85.625}, {9, 90}};
    for (const auto& c : cases) {
        const double there[2][3] = {{1, 0, c.position}, {0, 1, 0}};
        ASSERT_EQ(zelImgWarpAffineBody({ramp, {10, 2}, 0, whole({10, 2})}, {out, 80, {0, 0, 1, 1}},
                                       zelWarp64f | zelWarpC1, there, zelInterCubicBC),
                  0);
        EXPECT_NEAR(out[0], c.value, 1e-12);
    }
}

template <class T> T smoothed(int layout_code, T outside, T inside) {
    T samples[3][3][4];
    for (auto& row : samples)
        for (auto& pixel : row) std::fill_n(pixel, 4, &row == samples ? outside : inside);
    // The upper side passes half way between two rows in the middle column.
    zelImgWarpSmoothEdge(samples, sizeof samples[0], layout_code, {{{0, 0.25}, {2, 0.75}, {2, 2}, {0, 2}}},
                         {0, 0, 3, 3});
    return samples[0][1][3];
}
TEST_P(EveryLevel, SmoothEdgesRoundHalvesAway) {
    EXPECT_EQ(smoothed<uint8_t>(zelWarp8u | zelWarpAC4, 10, 11), 11);
    EXPECT_EQ(smoothed<uint16_t>(zelWarp16u | zelWarpC4, 40000, 40001), 40001);
    EXPECT_EQ(smoothed<int16_t>(zelWarp16s | zelWarpC4, -10, -11), -11);
    EXPECT_EQ(smoothed<float>(zelWarp32f | zelWarpC4, 1, 2), 1.5f);
}

TEST_P(EveryLevel, CubicRunsAtOneOffset) {
    // Two channels; the row below is the one that counts.
    const uint8_t bytes[4][8] = {{}, {10, 0, 20, 255, 30, 255, 40, 0}};
    const float floats[4][8] = {{}, {10, 0, 20, 1, 30, 1, 40, 0}};
    uint8_t byte[2], *const byte_at[] = {byte, byte};
    float single[2], *const float_at[] = {single, single};
    const uint8_t* const bytes_at[] = {bytes[1], bytes[1] + 1};
    const float* const floats_at[] = {floats[1], floats[1]};
    zelImgWarpSampleCubicFixed_8u(bytes[0], 8, 2, byte, 2, 1.5, 1);
    EXPECT_EQ(byte[0], 25);
    EXPECT_EQ(byte[1], 255);
    zelImgWarpSampleCubicFixed_32f(floats[0], 32, 2, single, 2, 0.5f, 0);
    EXPECT_FLOAT_EQ(single[0], 25);
    EXPECT_FLOAT_EQ(single[1], 1.125f);
    // All rows alike, from the second sample on, to the second place
    zelImgWarpSampleCubicFixedPtr_8u(bytes_at, 0, 1, byte_at, 1, 1, 2, 0.3);
    EXPECT_EQ(byte[1], 255);
    zelImgWarpSampleCubicFixedPtr_32f(floats_at, 0, 8, float_at, 1, 1, 1, 0.3f);
    EXPECT_NEAR(single[1], 30, 1e-5);
}

TEST(Quadrangle, CornersGoWhereTheTransformTakesThem) {
    const struct {
        bool affine;
        Coefficients c;
        Corners expected;
    } cases[] = {
        {true, {-1, 0, 10, 2, 1, 0}, {{{8, 7}, {5, 13}, {5, 17}, {8, 11}}}},   // mirrored
        {false, {1, 0, 0, 0, 1, 0, 1, 0, -1}, {{{2, 3}, {1.25, 0.75}, {1.25, 1.75}, {2, 7}}}},
    };
    for (const auto& c : cases) {
        double rows[3][3], quad[4][2];
        memcpy(rows, c.c.data(), sizeof rows);
        ASSERT_EQ((c.affine ? zelImgGetAffineQuad : zelImgGetPerspectiveQuad)({2, 3, 4, 5}, quad, rows), 0);
        for (int i = 0; i < 4; ++i) {
            EXPECT_EQ(quad[i][0], c.expected[i].x) << i;
            EXPECT_EQ(quad[i][1], c.expected[i].y) << i;
        }
    }
}

TEST_P(EveryLevel, WarpsRefuseInOrder) {
    Exact plane({8, 8});
    const ZelRect all = whole({8, 8}), none{0, 0, 0, 8}, beyond{8, 0, 1, 1};
    const Coefficients one{1, 0, 0, 0, 1, 0, 0, 0, 1}, flat{1, 2, 0, 2, 4, 0, 0, 0, 1},
        far{1, 0, 100, 0, 1, 0, 0, 0, 1}, nan{NAN, 0, 0, 0, 1, 0, 0, 0, 1},
        infinite{1, 0, HUGE_VAL, 0, 1, 0, 0, 0, 1};
    Plane<uint8_t> null = plane.plane, backwards = plane.plane;
    null.data = nullptr;
    backwards.stride = -8;
    const struct {
        Plane<uint8_t> src;
        ZelRect src_roi, dst_roi;
        const Coefficients& c;
        int interpolation, perspective, affine;
    } cases[] = {
        {null, none, all, one, 3, -8, -8},
        {backwards, none, all, one, 3, -6, -6},
        {backwards, all, none, one, 3, -6, -6},
        {backwards, all, all, one, 3, -14, -22},
        {plane.plane, beyond, all, flat, 3, -22, -22},
        {plane.plane, beyond, all, flat, zelInterCubicBC, -22, -22},
        {plane.plane, beyond, all, flat, 2, -56, -56},
        {plane.plane, all, beyond, nan, 2, -56, -56},
        {plane.plane, beyond, all, infinite, 2, -56, -56},
        {plane.plane, beyond, all, far, 2, 29, 29},
        {plane.plane, all, all, far, 2, 30, 30},
        {plane.plane, {7, 0, 5, 5}, all, one, 4, 0, -56},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(warp(false, c.src, c.src_roi, plane.plane, c.dst_roi, c.c, c.interpolation), c.perspective);
        EXPECT_EQ(warp(true, c.src, c.src_roi, plane.plane, c.dst_roi, c.c, c.interpolation), c.affine);
    }

    const Corners square{{{0, 0}, {7, 0}, {7, 7}, {0, 7}}}, bow{{{0, 0}, {7, 7}, {7, 0}, {0, 7}}},
        not_finite{{{0, 0}, {7, 0}, {HUGE_VAL, 7}, {0, 7}}}, wide{{{0, 0}, {7, 0}, {7, 7}, {0, 8}}},
        away{{{20, 0}, {27, 0}, {27, 7}, {20, 8}}};
    const struct {
        Plane<uint8_t> src;
        ZelRect src_roi;
        const Corners &from, &to;
        int interpolation, perspective, affine;
    } quad_cases[] = {
        {null, none, bow, square, 3, -8, -8},
        {backwards, none, bow, square, 3, -6, -6},
        {backwards, all, bow, square, 3, -14, -22},
        {plane.plane, beyond, bow, square, 2, -58, -58},
        {plane.plane, beyond, square, bow, 2, -58, -58},
        {plane.plane, beyond, square, not_finite, 2, -58, -58},
        {plane.plane, beyond, square, away, 2, 29, 29},
        {plane.plane, all, square, away, 2, 30, 30},
        {plane.plane, all, away, wide, 2, 30, 30},
        {plane.plane, all, square, wide, 2, 0, 28},
        {plane.plane, all, square, square, 2, 0, 0},
    };
    for (const auto& c : quad_cases) {
        EXPECT_EQ(warp(false, c.src, c.src_roi, c.from, plane.plane, all, c.to, c.interpolation),
                  c.perspective);
        EXPECT_EQ(warp(true, c.src, c.src_roi, c.from, plane.plane, all, c.to, c.interpolation), c.affine);
    }

    double quad[4][2], rows[3][3] = {{1, 2, 0}, {2, 4, 0}, {0, 0, 1}};
    const void* planes[] = {plane.bytes.data(), plane.bytes.data(), nullptr};
    EXPECT_EQ(zelImgWarpAffine_8u_c1(plane.plane.data, {8, 8}, 8, none, plane.plane.data, 8, all, nullptr, 3),
              zelStsNullPtrErr);
    EXPECT_EQ(zelImgWarpAffineBody({planes, {8, 8}, 8, all}, {planes, 8, all}, zelWarpP3, rows, 2),
              zelStsNullPtrErr);
    EXPECT_EQ(zelImgGetPerspectiveQuad({2, 3, 4, 5}, quad, rows), zelStsCoeffErr);
    EXPECT_EQ(quad[1][0], 5 + 2 * 3);   // written all the same
    EXPECT_EQ(zelImgGetAffineQuad(none, quad, rows), zelStsSizeErr);
}

TEST_P(EveryLevel, NoTransformLeavesTheImages) {
    const Exact src = noise_plane({100, 100});
    Exact dst({101, 100});
    // Valid, and the horizon runs through the picture
    ASSERT_GE(warp(false, src.plane, whole({100, 100}), dst.plane, whole({101, 100}),
                   {50, 0, -2025, 50, 10, -2525, 1, 0, -50.5}),
              0);
    // Regions that end beyond every image
    const ZelRect endless{1, 1, INT32_MAX, INT32_MAX};
    for (bool affine : {false, true})
        EXPECT_EQ(
            warp(affine, src.plane, endless, dst.plane, endless, {1, 0, 0, 0, 1, 0, 0, 0, 1}, zelInterCubic),
            0);
    const Exact small = noise_plane({9, 7});
    Exact out({5, 4});
    // Convex, but the fourth vertex of an affine warp is no number
    warp(true, small.plane, whole({9, 7}), {{{0, 0}, {4e-101, 0}, {3e-59, 8e-140}, {0, 1e-131}}}, out.plane,
         whole({5, 4}), {{{0, 0}, {2e139, 0}, {2e139, 2e139}, {0, 2e139}}},
         zelInterNearest | zelInterSmoothEdge);
    Noise random(11);
    for (int round = 0; round < 50000; ++round) {
        Coefficients c;
        for (double& value : c) {
            const uint64_t bits = uint64_t{random.sample<uint32_t>()} << 32 | random.sample<uint32_t>();
            memcpy(&value, &bits, sizeof value);
            if (round % 4) value = std::fmod(value, 3);
        }
        const int interpolation = std::array{zelInterLinear, zelInterNearest, zelInterCubic}[round % 3];
        warp(round % 2, small.plane, whole({9, 7}), out.plane, whole({5, 4}), c, interpolation);
        Corners from, to;
        memcpy(from.data(), &c[0], sizeof from);
        memcpy(to.data(), &c[1], sizeof to);
        warp(round % 2, small.plane, whole({9, 7}), from, out.plane, whole({5, 4}), to,
             interpolation | zelInterSmoothEdge);
    }
}
}
