#include "zel/warp/operations.h"

#include <cmath>

#include "tests/support/every_level.h"
#include "zel/warp/geometry.h"

namespace {
using Coefficients = std::array<double, 9>;   // of both kinds of warps

ZelStatus warp(bool affine, Plane<const uint8_t> src, ZelRect src_roi, Plane<uint8_t> dst, ZelRect dst_roi,
               const Coefficients& c, int interpolation = zelInterLinear) {
    double rows[3][3];
    memcpy(rows, c.data(), sizeof rows);
    const auto run = affine ? zelImgWarpAffine_8u_c1 : zelImgWarpPerspective_8u_c1;
    return run(src.data, src.size(), src.stride, src_roi, dst.data, dst.stride, dst_roi, rows, interpolation);
}
ZelRect whole(ZelSize size) { return {0, 0, size.width, size.height}; }

// Without gaps, in a block of exactly its size: what reads or writes outside is found by the sanitizers.
struct Exact {
    explicit Exact(ZelSize size, uint8_t value = 0)
        : bytes(size.width * size.height, value), plane{bytes.data(), size.width, size.height, size.width} {}
    std::vector<uint8_t> bytes;
    Plane<uint8_t> plane;
};
Exact noise_plane(ZelSize size) {
    Exact exact(size);
    Noise random(7);
    for (uint8_t& byte : exact.bytes) byte = random.sample<uint8_t>();
    return exact;
}

struct Position {
    double x, y;
};
Position source_of(const Coefficients& c, int x, int y) {
    const double w = c[6] * x + c[7] * y + c[8];
    return {(c[0] * x + c[1] * y + c[2]) / w, (c[3] * x + c[4] * y + c[5]) / w};
}

double interpolated(Plane<const uint8_t> src, Position p) {
    const int x = std::min(int(p.x), src.width - 2), y = std::min(int(p.y), src.height - 2);
    const double fx = p.x - x, fy = p.y - y;
    const uint8_t *const top = src.row(y) + x, *const bottom = src.row(y + 1) + x;
    return (top[0] * (1 - fx) + top[1] * fx) * (1 - fy) + (bottom[0] * (1 - fx) + bottom[1] * fx) * fy;
}

TEST_P(EveryLevel, WarpsWriteWhatTheSourceRegionCovers) {
    Noise random(3);
    const auto uniform = [&](double least, double most) {
        return least + (most - least) * (random.sample<double>() + 1000) / 2000;
    };
    const Exact src = noise_plane({61, 43});
    for (int round = 0; round < 300; ++round) {
        const bool affine = round % 2;
        const double angle = uniform(-0.6, 0.6), scale = uniform(0.6, 1.6);
        Coefficients c{scale * std::cos(angle),
                       -scale * std::sin(angle),
                       uniform(-20, 30),
                       scale * std::sin(angle),
                       scale * std::cos(angle),
                       uniform(-20, 20),
                       affine ? 0 : uniform(-0.002, 0.002),
                       affine ? 0 : uniform(-0.002, 0.002),
                       1};
        const ZelRect src_roi{int(uniform(0, 20)), int(uniform(0, 20)), int(uniform(2, 60)),
                              int(uniform(2, 60))};
        const ZelRect dst_roi{int(uniform(0, 20)), int(uniform(0, 20)), int(uniform(1, 50)),
                              int(uniform(1, 30))};
        Exact dst({70, 50}, 0xA5);
        const ZelStatus status = warp(affine, src.plane, src_roi, dst.plane, dst_roi, c);
        if (status == zelStsCoeffErr) continue;
        ASSERT_GE(status, 0);
        const double right = std::min(src_roi.x + src_roi.width, 61) - 1,
                     bottom = std::min(src_roi.y + src_roi.height, 43) - 1;
        for (int y = 0; y < 50; ++y)
            for (int x = 0; x < 70; ++x) {
                const Position p = source_of(c, x, y);
                const double inside = std::min({p.x - src_roi.x, right - p.x, p.y - src_roi.y, bottom - p.y});
                const bool in_region = x >= dst_roi.x && y >= dst_roi.y && x < dst_roi.x + dst_roi.width &&
                                       y < dst_roi.y + dst_roi.height;
                const int found = dst.plane.row(y)[x];
                if (!in_region || inside < -0.001) {
                    ASSERT_EQ(found, 0xA5) << round << ": " << x << ", " << y;
                } else if (inside > 0.001) {
                    const double exact = interpolated(src.plane, p);
                    const bool truncates = !affine && GetParam() > zelCpuLevelPortable;
                    ASSERT_GE(found - exact, truncates ? -1.1 : -0.6) << round << ": " << x << ", " << y;
                    ASSERT_LE(found - exact, truncates ? 0.1 : 0.6) << round << ": " << x << ", " << y;
                }
            }
    }
}

TEST_P(EveryLevel, WholePixelsMoveExactly) {
    const Exact src = noise_plane({300, 20});
    for (bool affine : {false, true})
        for (int interpolation : {zelInterNearest, zelInterLinear})
            for (int shift : {0, 3}) {
                Exact dst({300, 20});
                ASSERT_EQ(warp(affine, src.plane, whole({300, 20}), dst.plane, whole({300, 20}),
                               {1, 0, double(shift), 0, 1, double(shift), 0, 0, 1}, interpolation),
                          0);
                for (int y = 0; y < 20; ++y)
                    for (int x = 0; x < 300; ++x)
                        ASSERT_EQ(dst.plane.row(y)[x], x + shift < 300 && y + shift < 20
                                                           ? src.plane.row(y + shift)[x + shift]
                                                           : 0);
            }
}

// A pixel belongs to its position alone, not to the piece that it is written with.
TEST_P(EveryLevel, PiecesMakeTheWhole) {
    const Exact src = noise_plane({400, 90});
    const Coefficients c{0.99, 0.02, -3, -0.02, 1.01, 2, 1e-4, -1e-4, 1};
    for (bool affine : {false, true}) {
        Exact at_once({400, 90}), in_pieces({400, 90});
        ASSERT_EQ(warp(affine, src.plane, whole({400, 90}), at_once.plane, whole({400, 90}), c), 0);
        for (int y = 0; y < 90; y += 37)
            for (int x = 0; x < 400; x += 111)
                ASSERT_GE(warp(affine, src.plane, whole({400, 90}), in_pieces.plane,
                               {x, y, std::min(111, 400 - x), std::min(37, 90 - y)}, c),
                          0);
        ASSERT_EQ(at_once.bytes, in_pieces.bytes);
    }
}

TEST_P(EveryLevel, RoundingFollowsTheLevel) {
    const int group = GetParam() == 0 ? 0 : GetParam() < 6 ? 1 : 2;
    const struct {
        int interpolation;
        double position;
        std::vector<uint8_t> samples;    // from the position's column on
        int perspective[3], affine[3];   // at level 0, 1 to 5, and 6
    } cases[] = {
        {zelInterNearest, 2.5, {1, 2}, {2, 1, 1}, {2, 2, 2}},
        {zelInterLinear, 0.5, {10, 13}, {12, 11, 11}, {12, 12, 12}},
        {zelInterLinear, 1000.30001, {0, 255}, {77, 76, 76}, {77, 76, 76}},
        {zelInterLinear, 0.4999994, {187, 200}, {193, 193, 193}, {193, 194, 193}},
    };
    for (const auto& c : cases) {
        Exact src({1010, 3}), dst({1, 1});
        for (int y = 0; y < 3; ++y) memcpy(src.plane.row(y) + int(c.position), c.samples.data(), 2);
        const Coefficients there{1, 0, c.position, 0, 1, 1, 0, 0, 1};
        ASSERT_EQ(warp(false, src.plane, whole({1010, 3}), dst.plane, {0, 0, 1, 1}, there, c.interpolation),
                  0);
        EXPECT_EQ(dst.bytes[0], c.perspective[group]) << c.position;
        ASSERT_EQ(warp(true, src.plane, whole({1010, 3}), dst.plane, {0, 0, 1, 1}, there, c.interpolation),
                  0);
        EXPECT_EQ(dst.bytes[0], c.affine[group]) << c.position;
    }
}

TEST_P(EveryLevel, QuadranglesLieOnEachOther) {
    const Exact src = noise_plane({80, 60});
    const double from[4][2] = {{10, 5}, {60, 8}, {70, 50}, {5, 45}},
                 to[4][2] = {{0, 0}, {49, 3}, {45, 40}, {2, 38}};
    double slanted[4][2] = {{0, 0}, {50, 3}, {60, 45}, {10, 42}};
    Exact dst({60, 50}, 1);
    ASSERT_EQ(zelImgWarpPerspectiveQuad_8u_c1(src.plane.data, {80, 60}, 80, whole({80, 60}), from,
                                              dst.plane.data, 60, whole({60, 50}), to, zelInterLinear),
              0);
    EXPECT_NEAR(dst.plane.row(0)[0], src.plane.row(5)[10], 1);
    EXPECT_NEAR(dst.plane.row(40)[45], src.plane.row(50)[70], 1);
    EXPECT_EQ(dst.plane.row(49)[0], 1);
    ASSERT_EQ(zelImgWarpAffineQuad_8u_c1(src.plane.data, {80, 60}, 80, whole({80, 60}), slanted,
                                         dst.plane.data, 60, whole({60, 50}), slanted, zelInterLinear),
              0);
    EXPECT_EQ(dst.plane.row(20)[30], src.plane.row(20)[30]);
    EXPECT_EQ(zelImgWarpAffineQuad_8u_c1(src.plane.data, {80, 60}, 80, whole({80, 60}), from, dst.plane.data,
                                         60, whole({60, 50}), to, zelInterLinear),
              zelStsAffineQuadChanged);
}

TEST_P(EveryLevel, WarpsRefuseInOrder) {
    Exact plane({8, 8});
    const ZelRect all = whole({8, 8}), none{0, 0, 0, 8}, beyond{8, 0, 1, 1};
    const Coefficients one{1, 0, 0, 0, 1, 0, 0, 0, 1}, flat{1, 2, 0, 2, 4, 0, 0, 0, 1},
        far{1, 0, 100, 0, 1, 0, 0, 0, 1}, nan{NAN, 0, 0, 0, 1, 0, 0, 0, 1};
    Plane<uint8_t> null = plane.plane, backwards = plane.plane;
    null.data = nullptr;
    backwards.stride = -8;
    const struct {
        Plane<uint8_t> src;
        ZelRect src_roi;
        const Coefficients& c;
        int interpolation, perspective, affine;
    } cases[] = {
        {null, none, one, 3, -8, -8},
        {backwards, none, one, 3, -6, -6},
        {backwards, all, one, 3, -14, -22},
        {plane.plane, beyond, flat, 3, -22, -22},
        {plane.plane, beyond, flat, 2, -56, -56},
        {plane.plane, all, nan, 2, -56, -56},
        {plane.plane, beyond, far, 2, 29, 29},
        {plane.plane, all, far, 2, 30, 30},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(warp(false, c.src, c.src_roi, plane.plane, all, c.c, c.interpolation), c.perspective);
        EXPECT_EQ(warp(true, c.src, c.src_roi, plane.plane, all, c.c, c.interpolation), c.affine);
    }
    double quad[4][2], rows[3][3] = {{1, 2, 0}, {2, 4, 0}, {0, 0, 1}};
    EXPECT_EQ(zelImgGetPerspectiveQuad({2, 3, 4, 5}, quad, rows), zelStsCoeffErr);
    EXPECT_EQ(quad[1][0], 5 + 2 * 3);   // written all the same
    EXPECT_EQ(zelImgGetAffineQuad(none, quad, rows), zelStsSizeErr);
}

TEST_P(EveryLevel, NoTransformLeavesTheImages) {
    Noise random(11);
    const Exact src = noise_plane({100, 100});
    Exact dst({101, 100});
    // Valid, and the horizon runs through the picture
    ASSERT_GE(warp(false, src.plane, whole({100, 100}), dst.plane, whole({101, 100}),
                   {50, 0, -2025, 50, 10, -2525, 1, 0, -50.5}),
              0);
    const Exact small = noise_plane({9, 7});
    Exact out({5, 4});
    for (int round = 0; round < 20000; ++round) {
        Coefficients c;
        for (double& value : c) {
            const uint64_t bits = uint64_t{random.sample<uint32_t>()} << 32 | random.sample<uint32_t>();
            memcpy(&value, &bits, sizeof value);
            if (round % 4) value = std::fmod(value, 3);
        }
        warp(round % 2, small.plane, whole({9, 7}), out.plane, whole({5, 4}), c,
             round % 3 ? zelInterLinear : zelInterNearest);
        double from[4][2], to[4][2];
        for (int i = 0; i < 8; ++i) (&from[0][0])[i] = c[i], (&to[0][0])[i] = c[8 - i];
        const auto run = round % 2 ? zelImgWarpAffineQuad_8u_c1 : zelImgWarpPerspectiveQuad_8u_c1;
        run(small.plane.data, {9, 7}, 9, whole({9, 7}), from, out.plane.data, 5, whole({5, 4}), to,
            zelInterLinear);
    }
}
}
