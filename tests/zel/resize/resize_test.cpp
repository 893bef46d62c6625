#include "zel/resize/operations.h"

#include <cmath>
#include <functional>

#include "tests/support/every_level.h"

namespace {
// Picks an operation by the sample's type.
template <class Sample, class A, class B> const auto& by_type(const A& for_8u, const B& for_16u) {
    if constexpr (sizeof(Sample) == 1)
        return for_8u;
    else
        return for_16u;
}

template <class Sample> struct Resizer {
    Resizer(ZelSize from, ZelSize to, int interpolation) : src(from), dst(to), kind(interpolation) {
        int spec_size, init_size;
        EXPECT_EQ(zelImgResizeGetSize_8u(from, to, kind, 0, &spec_size, &init_size), 0);
        memory.resize(spec_size);
        EXPECT_EQ(
            kind == zelInterNearest
                ? by_type<Sample>(zelImgResizeNearestInit_8u, zelImgResizeNearestInit_16u)(from, to, spec())
                : by_type<Sample>(zelImgResizeLinearInit_8u, zelImgResizeLinearInit_16u)(from, to, spec()),
            0);
    }
    ZelResizeSpec* spec() { return reinterpret_cast<ZelResizeSpec*>(memory.data()); }

    // Resizes one tile. The source lies at `origin`, with whatever step.
    void run(const Sample* origin, int step, ZelPoint at, ZelSize size, Sample* out, int out_step,
             int border = zelBorderReplicate) {
        int buffer_size;
        ASSERT_EQ(zelImgResizeGetBufferSize(spec(), size, 1, &buffer_size), 0);
        std::vector<uint8_t> buffer(buffer_size);
        const auto first = [&](int offset, int s, int d) {
            return int(
                std::floor(kind == zelInterNearest ? double(offset) * s / d : offset * (double(s) / d)));
        };
        const Sample* const from =
            zel::byte_offset(origin, int64_t{first(at.y, src.height, dst.height)} * step) +
            first(at.x, src.width, dst.width);
        const ZelStatus status =
            kind == zelInterNearest
                ? by_type<Sample>(zelImgResizeNearest_8u_c1, zelImgResizeNearest_16u_c1)(
                      from, step, out, out_step, at, size, spec(), buffer.data())
                : by_type<Sample>(zelImgResizeLinear_8u_c1, zelImgResizeLinear_16u_c1)(
                      from, step, out, out_step, at, size, border, nullptr, spec(), buffer.data());
        ASSERT_EQ(status, 0);
    }

    ZelSize src, dst;
    int kind;
    std::vector<uint8_t> memory;
};

template <class Sample> std::vector<Sample> samples(int count) {
    std::vector<Sample> out(count);
    Noise random(5);
    for (Sample& sample : out) sample = random.sample<Sample>();
    return out;
}

// The same in double precision
template <class Sample>
double exact(const std::vector<Sample>& src, ZelSize from, ZelSize to, int kind, int x, int y) {
    const auto at = [&](int column, int row) {
        return double(
            src[std::clamp(row, 0, from.height - 1) * from.width + std::clamp(column, 0, from.width - 1)]);
    };
    const double u = (x + 0.5) * from.width / to.width, v = (y + 0.5) * from.height / to.height;
    if (kind == zelInterNearest) return at(int(u - 1e-10), int(v - 1e-10));
    const int column = int(std::floor(u - 0.5)), row = int(std::floor(v - 0.5));
    const double fx = u - 0.5 - column, fy = v - 0.5 - row;
    return (at(column, row) * (1 - fx) + at(column + 1, row) * fx) * (1 - fy) +
           (at(column, row + 1) * (1 - fx) + at(column + 1, row + 1) * fx) * fy;
}

template <class Sample> void expect_exact_and_seamless(int kind) {
    Noise random(9);
    const auto side = [&](int least, int most) {
        return least + int(random.sample<uint32_t>() % (most - least + 1));
    };
    for (int round = 0; round < 60; ++round) {
        const ZelSize from{side(2, 90), side(2, 40)},
            to = round % 10 ? ZelSize{side(1, 90), side(1, 40)} : from;
        const std::vector<Sample> src = samples<Sample>(from.width * from.height);
        std::vector<Sample> whole(to.width * to.height), tiles(whole), upside_down(whole);
        Resizer<Sample> resizer(from, to, kind);
        const int step = from.width * int{sizeof(Sample)}, out_step = to.width * int{sizeof(Sample)};
        resizer.run(src.data(), step, {0, 0}, to, whole.data(), out_step);
        for (int y = 0; y < to.height; ++y)
            for (int x = 0; x < to.width; ++x) {
                const double expected = exact(src, from, to, kind, x, y);
                ASSERT_NEAR(whole[y * to.width + x], expected, kind == zelInterNearest ? 0 : 1)
                    << x << ", " << y;
                if (from.width == to.width && from.height == to.height)
                    ASSERT_EQ(whole[y * to.width + x], expected);
            }
        const ZelSize piece{side(1, to.width), side(1, to.height)};
        for (int y = 0; y < to.height; y += piece.height)
            for (int x = 0; x < to.width; x += piece.width)
                resizer.run(src.data(), step, {x, y},
                            {std::min(piece.width, to.width - x), std::min(piece.height, to.height - y)},
                            &tiles[y * to.width + x], out_step);
        ASSERT_EQ(whole, tiles) << piece.width << "x" << piece.height;
        resizer.run(src.data(), step, {0, 0}, to, &upside_down[(to.height - 1) * to.width], -out_step);
        ASSERT_TRUE(std::equal(whole.begin(), whole.begin() + to.width, upside_down.end() - to.width));
    }
}

TEST_P(EveryLevel, ResizedPicturesAreExactAndSeamless) {
    for (int kind : {zelInterNearest, zelInterLinear}) {
        expect_exact_and_seamless<uint8_t>(kind);
        expect_exact_and_seamless<uint16_t>(kind);
    }
}

TEST_P(EveryLevel, LinearRoundingFollowsTheLevel) {
    const uint8_t src[] = {10, 20, 30, 41};
    uint8_t dst[16];
    Resizer<uint8_t> resizer({2, 2}, {4, 4}, zelInterLinear);
    resizer.run(src, 2, {0, 0}, {4, 4}, dst, 4);
    EXPECT_EQ(dst[0], 10);
    EXPECT_EQ(dst[1], GetParam() >= zelCpuLevelSsse3 ? 13 : 12);
    EXPECT_EQ(dst[2], 18);
    EXPECT_EQ(dst[3], 20);
}

// With neighbours in memory, a part is resized as it is within the larger picture.
TEST_P(EveryLevel, SidesInMemoryAreReadAsTheyLie) {
    constexpr int flags[] = {zelBorderInMemoryTop, zelBorderInMemoryBottom, zelBorderInMemoryLeft,
                             zelBorderInMemoryRight};
    std::vector<uint16_t> large = samples<uint16_t>(12 * 12);
    Resizer<uint16_t> part({6, 6}, {12, 12}, zelInterLinear);
    const auto resized = [&](int border) {
        std::vector<uint16_t> out(144);
        part.run(&large[3 * 12 + 3], 24, {0, 0}, {12, 12}, out.data(), 24, border);
        return out;
    };
    const std::vector<uint16_t> replicated = resized(zelBorderReplicate),
                                surrounded = resized(zelBorderInMemory);
    EXPECT_EQ(resized(zelBorderReplicate | 0xF0), surrounded);
    for (int flag : flags) {
        const std::vector<uint16_t> one_side = resized(zelBorderReplicate | flag);
        for (int i : {5, 60, 66, 71, 138}) {   // the middles of the sides, and the centre
            const bool on_side = flag == zelBorderInMemoryTop      ? i == 5
                                 : flag == zelBorderInMemoryBottom ? i == 138
                                 : flag == zelBorderInMemoryLeft   ? i == 60
                                                                   : i == 71;
            EXPECT_EQ(one_side[i], on_side || i == 66 ? surrounded[i] : replicated[i]) << flag << ", " << i;
        }
    }
}

TEST_P(EveryLevel, ResizeSizesAreAsDocumented) {
    const bool high = GetParam() >= zelCpuLevelSsse3;
    const struct {
        ZelSize src, dst;
        int interpolation, antialiasing, spec, init;
    } cases[] = {
        {{640, 480}, {320, 240}, 1, 0, 2548, 64},
        {{640, 480}, {320, 240}, 2, 0, 4852, 64},
        {{640, 480}, {320, 240}, 6, 0, 12276, 2368},
        {{640, 480}, {320, 240}, 16, 0, 17268, 2368},
        {{640, 480}, {320, 240}, 8, 0, 516, 64},
        {{1, 1}, {1, 1}, 1, 0, 500, 64},
        {{640, 480}, {320, 240}, 16, 1, 56308, 4672},
        {{320, 240}, {640, 480}, 2, 1, high ? 16244 : 13684, 9024},
    };
    int spec, init;
    for (const auto& c : cases) {
        EXPECT_EQ(zelImgResizeGetSize_16u(c.src, c.dst, c.interpolation, c.antialiasing, &spec, &init), 0);
        EXPECT_EQ(spec, c.spec);
        EXPECT_EQ(init, c.init);
    }
    const struct {
        ZelSize src, dst;
        int interpolation, antialiasing, status;
    } refused[] = {{{8, -8}, {0, 8}, 3, 0, 1},    {{8, -8}, {8, 8}, 3, 0, -6},
                   {{3, 100}, {8, 8}, 3, 0, -22}, {{8, 8}, {8, 8}, 0, 0, -9999},
                   {{1, 1}, {8, 8}, 8, 1, -9999}, {{3, 100}, {8, 8}, 16, 0, -6},
                   {{8, 8}, {9, 8}, 8, 0, -6},    {{8, 8}, {INT32_MAX, 8}, 1, 0, -6}};
    for (const auto& c : refused)
        EXPECT_EQ(zelImgResizeGetSize_8u(c.src, c.dst, c.interpolation, c.antialiasing, &spec, &init),
                  c.status);
}

TEST_P(EveryLevel, ResizesRefuseInOrder) {
    Resizer<uint8_t> good({8, 8}, {16, 16}, zelInterLinear);
    Resizer<uint16_t> wide({8, 8}, {16, 16}, zelInterLinear);
    std::vector<uint8_t> none(200);
    ZelResizeSpec* const blank = reinterpret_cast<ZelResizeSpec*>(none.data());
    uint8_t src[64]{}, dst[256]{}, buffer[2000];
    const struct {
        ZelResizeSpec* spec;
        ZelPoint offset;
        ZelSize size;
        int border, status;
    } cases[] = {
        {nullptr, {-1, 0}, {0, 4}, 9, -8},          {blank, {-1, 0}, {0, 4}, 9, 1},
        {blank, {-1, 0}, {-4, 4}, 9, -17},          {good.spec(), {-1, 0}, {-4, 4}, 9, -6},
        {wide.spec(), {16, 0}, {4, 4}, 9, -11},     {wide.spec(), {0, 0}, {4, 4}, 0x100, -9999},
        {good.spec(), {0, 0}, {4, 4}, 0x100, -225}, {good.spec(), {0, 0}, {4, 4}, 0, -9999},
        {good.spec(), {0, 0}, {17, 4}, 1, 48},
    };
    for (const auto& c : cases)
        EXPECT_EQ(
            zelImgResizeLinear_8u_c1(src, 8, dst, 16, c.offset, c.size, c.border, nullptr, c.spec, buffer),
            c.status);
}
}
