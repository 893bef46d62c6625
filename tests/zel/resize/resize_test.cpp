#include "zel/resize/operations.h"

#include <cmath>

#include "tests/support/every_level.h"
#include "zel/resize/taps.h"
#include "zel/resize/tile.h"

namespace {
using zel::by_type;

struct Kind {
    const char* name;
    int interpolation;
    float b = 0, c = 0;   // of cubic ones
    int beside = 0;       // how many samples beyond a side may be read
};
constexpr Kind nearest{"nearest", zelInterNearest}, linear{"linear", zelInterLinear, 0, 0, 1},
    cubic{"cubic", zelInterCubicBC, 0, 0.5f, 2}, soft{"soft cubic", zelInterCubicBC, 1, 0, 2},
    lanczos2{"Lanczos 2", zelInterLanczos, 0, 0, 2}, lanczos3{"Lanczos 3", zelInterLanczos, 0, 0, 3},
    average{"super-sampling", zelInterSuper};
constexpr Kind kinds[] = {nearest, linear, cubic, soft, lanczos2, lanczos3, average};

// In blocks of exactly the size that was asked for
template <class Sample> struct Resizer {
    Resizer(ZelSize from, ZelSize to, const Kind& by) : src(from), dst(to), kind(by) {
        int spec_size, init_size;
        EXPECT_EQ(zelImgResizeGetSize_8u(from, to, kind.interpolation, 0, &spec_size, &init_size), 0);
        memory.resize(spec_size);
        std::vector<uint8_t> init(init_size);
        EXPECT_EQ(set_up(init.data()), 0);
    }
    ZelStatus set_up(uint8_t* init) {
        switch (kind.interpolation) {
            case zelInterNearest:
                return by_type<Sample>(zelImgResizeNearestInit_8u, zelImgResizeNearestInit_16u)(src, dst,
                                                                                                spec());
            case zelInterLinear:
                return by_type<Sample>(zelImgResizeLinearInit_8u, zelImgResizeLinearInit_16u)(src, dst,
                                                                                              spec());
            case zelInterCubicBC:
                return by_type<Sample>(zelImgResizeCubicInit_8u, zelImgResizeCubicInit_16u)(
                    src, dst, kind.b, kind.c, spec(), init);
            case zelInterLanczos:
                return by_type<Sample>(zelImgResizeLanczosInit_8u, zelImgResizeLanczosInit_16u)(
                    src, dst, kind.beside, spec(), init);
            default:
                return by_type<Sample>(zelImgResizeSuperInit_8u, zelImgResizeSuperInit_16u)(src, dst, spec());
        }
    }
    ZelResizeSpec* spec() { return reinterpret_cast<ZelResizeSpec*>(memory.data()); }

    // Resizes one tile. The source lies at `origin`, with whatever step.
    void run(const Sample* origin, int step, ZelPoint at, ZelSize size, Sample* out, int out_step,
             int border = zelBorderReplicate) {
        int buffer_size;
        ASSERT_EQ(zelImgResizeGetBufferSize(spec(), size, 1, &buffer_size), 0);
        std::vector<uint8_t> buffer(buffer_size);
        const ZelResizeSpec& s = *aligned<ZelResizeSpec>(memory.data());
        const Sample* const from =
            zel::byte_offset(origin, int64_t{s.source_of(s.y, at.y)} * step) + s.source_of(s.x, at.x);
        const auto plain = [&](const auto& run) {
            return run(from, step, out, out_step, at, size, spec(), buffer.data());
        };
        const auto bordered = [&](const auto& run) {
            return run(from, step, out, out_step, at, size, border, nullptr, spec(), buffer.data());
        };
        ZelStatus status;
        switch (kind.interpolation) {
            case zelInterNearest:
                status = plain(by_type<Sample>(zelImgResizeNearest_8u_c1, zelImgResizeNearest_16u_c1));
                break;
            case zelInterLinear:
                status = bordered(by_type<Sample>(zelImgResizeLinear_8u_c1, zelImgResizeLinear_16u_c1));
                break;
            case zelInterCubicBC:
                status = bordered(by_type<Sample>(zelImgResizeCubic_8u_c1, zelImgResizeCubic_16u_c1));
                break;
            case zelInterLanczos:
                status = bordered(by_type<Sample>(zelImgResizeLanczos_8u_c1, zelImgResizeLanczos_16u_c1));
                break;
            default: status = plain(by_type<Sample>(zelImgResizeSuper_8u_c1, zelImgResizeSuper_16u_c1));
        }
        ASSERT_EQ(status, 0);
    }

    // The whole picture, or in tiles of a size
    std::vector<Sample> whole(const Sample* origin, int step, int border = zelBorderReplicate) {
        return tiles(origin, step, dst, border);
    }
    std::vector<Sample> tiles(const Sample* origin, int step, ZelSize size, int border = zelBorderReplicate) {
        std::vector<Sample> out(dst.width * dst.height);
        for (int y = 0; y < dst.height; y += size.height)
            for (int x = 0; x < dst.width; x += size.width)
                run(origin, step, {x, y},
                    {std::min(size.width, dst.width - x), std::min(size.height, dst.height - y)},
                    &out[y * dst.width + x], dst.width * int{sizeof(Sample)}, border);
        return out;
    }

    ZelSize src, dst;
    Kind kind;
    std::vector<uint8_t> memory;
};

template <class Sample> std::vector<Sample> samples(int count, uint32_t seed = 5) {
    std::vector<Sample> out(count);
    Noise random(seed);
    for (Sample& sample : out) sample = random.sample<Sample>();
    return out;
}

double filter(const Kind& kind, double x) {
    x = std::abs(x);
    if (kind.interpolation == zelInterLinear) return std::max(0.0, 1 - x);
    if (kind.interpolation == zelInterCubicBC) {
        const double b = kind.b, c = kind.c, cube = x * x * x, square = x * x;
        if (x < 1) return ((12 - 9 * b - 6 * c) * cube + (-18 + 12 * b + 6 * c) * square + 6 - 2 * b) / 6;
        if (x >= 2) return 0;
        return ((-b - 6 * c) * cube + (6 * b + 30 * c) * square + (-12 * b - 48 * c) * x + 8 * b + 24 * c) /
               6;
    }
    // The true curve moves 16-bit results by several codes: it is read from a table.
    const int lobes = kind.beside, per_unit = lobes == 2 ? 200 : 100;
    if (x >= lobes) return 0;
    const auto sinc = [](double u) { return u == 0 ? 1 : std::sin(M_PI * u) / (M_PI * u); };
    const auto entry = [&](double i) { return sinc(i / per_unit) * sinc(i / per_unit / lobes); };
    const double i = std::floor(x * per_unit);
    return entry(i) + (entry(i + 1) - entry(i)) * (x * per_unit - i);
}

// Which source samples make destination sample `i`, and their weights
struct Share {
    int at;
    double weight;
};
std::vector<Share> shares(const Kind& kind, int src, int dst, int i) {
    const double ratio = double(src) / dst, centre = (i + 0.5) * ratio;
    if (kind.interpolation == zelInterNearest) return {{int(centre - 1e-10), 1}};
    std::vector<Share> out;
    double sum = 0;
    const double begin = kind.beside ? centre - 0.5 - kind.beside : i * ratio,
                 end = kind.beside ? centre - 0.5 + kind.beside : (i + 1) * ratio;
    for (int at = int(std::floor(begin)); at < end; ++at) {
        const double weight = kind.beside ? filter(kind, at - (centre - 0.5))
                                          : std::min(at + 1.0, end) - std::max(double(at), begin);
        if (weight) out.push_back({at, weight});
        sum += weight;
    }
    for (Share& share : out) share.weight /= sum;
    return out;
}

template <class Sample> using Source = std::function<Sample(int, int)>;   // column, row

// The same in double precision
template <class Sample>
std::vector<double> exact(const Source<Sample>& src, ZelSize from, ZelSize to, const Kind& kind) {
    const int margin = kind.beside;
    std::vector<double> across((from.height + 2 * margin) * to.width), out(to.width * to.height);
    for (int x = 0; x < to.width; ++x)
        for (const Share& share : shares(kind, from.width, to.width, x))
            for (int y = -margin; y < from.height + margin; ++y)
                across[(y + margin) * to.width + x] += share.weight * src(share.at, y);
    for (int y = 0; y < to.height; ++y)
        for (const Share& share : shares(kind, from.height, to.height, y))
            for (int x = 0; x < to.width; ++x)
                out[y * to.width + x] += share.weight * across[(share.at + margin) * to.width + x];
    for (double& pixel : out) pixel = std::round(std::clamp<double>(pixel, 0, Sample(~0)));
    return out;
}

template <class Sample>
void expect_near(const std::vector<Sample>& found, const std::vector<double>& expected, int difference) {
    for (size_t i = 0; i < found.size(); ++i) ASSERT_NEAR(found[i], expected[i], difference) << i;
}

// Pictures in blocks of exactly the size that may be read: beside the sides in memory lie more samples.
template <class Sample> void expect_exact_and_seamless(const Kind& kind) {
    Noise random(9);
    const auto number = [&](int least, int most) {
        return least + int(random.sample<uint32_t>() % (most - least + 1));
    };
    for (int round = 0; round < 40; ++round) {
        const bool shrinks = kind.interpolation == zelInterSuper;
        const int least = std::max(1, 2 * kind.beside);
        const ZelSize from{number(least, 70), number(least, 30)},
            to = round % 10
                     ? ZelSize{number(1, shrinks ? from.width : 70), number(1, shrinks ? from.height : 30)}
                     : from;
        const int sides = kind.beside ? number(0, 15) << 4 : 0,
                  border = number(0, 15) ? zelBorderReplicate | sides : zelBorderInMemory;
        const auto beside = [&](int side) {
            return border == zelBorderInMemory || border & side ? kind.beside : 0;
        };
        const int left = beside(zelBorderInMemoryLeft), top = beside(zelBorderInMemoryTop),
                  width = left + from.width + beside(zelBorderInMemoryRight),
                  height = top + from.height + beside(zelBorderInMemoryBottom);
        const std::vector<Sample> picture = samples<Sample>(width * height, round);
        const bool upside_down = round % 2;
        const int step = (upside_down ? -width : width) * int{sizeof(Sample)};
        const auto row = [&](int y) { return &picture[(upside_down ? height - 1 - y : y) * width]; };

        SCOPED_TRACE(testing::Message() << kind.name << ", " << from.width << "x" << from.height << " to "
                                        << to.width << "x" << to.height << ", border " << border);
        Resizer<Sample> resizer(from, to, kind);
        const std::vector<Sample> whole = resizer.whole(row(top) + left, step, border);
        const Source<Sample> sample = [&](int x, int y) {
            return row(std::clamp(y + top, 0, height - 1))[std::clamp(x + left, 0, width - 1)];
        };
        expect_near(whole, exact(sample, from, to, kind), kind.interpolation == zelInterNearest ? 0 : 1);
        if (from.width == to.width && from.height == to.height && kind.b == 0)
            for (int y = 0; y < to.height; ++y)
                for (int x = 0; x < to.width; ++x) ASSERT_EQ(whole[y * to.width + x], sample(x, y));
        const ZelSize piece{number(1, to.width), number(1, to.height)};
        ASSERT_EQ(whole, resizer.tiles(row(top) + left, step, piece, border))
            << piece.width << "x" << piece.height;
        std::vector<Sample> turned(whole);
        resizer.run(row(top) + left, step, {0, 0}, to, &turned[(to.height - 1) * to.width],
                    -to.width * int{sizeof(Sample)}, border);
        for (int y = 0; y < to.height; ++y)
            ASSERT_EQ(memcmp(&turned[(to.height - 1 - y) * to.width], &whole[y * to.width],
                             to.width * sizeof(Sample)),
                      0);
        if (testing::Test::HasFatalFailure()) return;
    }
}

TEST_P(EveryLevel, ResizedPicturesAreExactAndSeamless) {
    for (const Kind& kind : kinds) {
        expect_exact_and_seamless<uint8_t>(kind);
        expect_exact_and_seamless<uint16_t>(kind);
    }
}

// Common ratios have sums of their own. Tiles begin and end at every column of a period.
template <class Sample> void expect_averages(int src, int dst) {
    for (int periods = 1; periods <= 5; ++periods)
        for (const ZelSize rows : {ZelSize{3, 2}, ZelSize{2, 2}}) {
            const ZelSize from{src * periods, rows.width}, to{dst * periods, rows.height};
            SCOPED_TRACE(testing::Message() << from.width << "x" << from.height << " to " << to.width);
            const std::vector<Sample> picture = samples<Sample>(from.width * from.height);
            const int step = from.width * int{sizeof(Sample)};
            Resizer<Sample> resizer(from, to, average);
            const std::vector<Sample> whole = resizer.whole(picture.data(), step);
            const Source<Sample> sample = [&](int x, int y) { return picture[y * from.width + x]; };
            expect_near(whole, exact(sample, from, to, average), 1);
            for (int begin = 0; begin < dst; ++begin)
                for (int end = std::max(begin + 1, to.width - dst + 1); end <= to.width; ++end) {
                    std::vector<Sample> tile(end - begin);
                    resizer.run(picture.data(), step, {begin, 1}, {end - begin, 1}, tile.data(), 0);
                    ASSERT_TRUE(std::equal(tile.begin(), tile.end(), &whole[to.width + begin]))
                        << begin << " to " << end;
                }
            const std::vector<Sample> white(picture.size(), Sample(~0));
            ASSERT_EQ(resizer.whole(white.data(), step), std::vector<Sample>(whole.size(), Sample(~0)));
        }
}

TEST_P(EveryLevel, AveragesCoverTheirArea) {
    constexpr int ratios[][2] = {{2, 1}, {3, 1}, {4, 1}, {8, 1}, {3, 2},  {5, 2}, {7, 2},  {4, 3},
                                 {5, 3}, {7, 3}, {8, 3}, {5, 4}, {9, 4},  {6, 5}, {10, 7}, {9, 8},
                                 {1, 1}, {5, 1}, {7, 6}, {7, 4}, {11, 4}, {9, 2}, {33, 2}};
    for (const auto& ratio : ratios) {
        expect_averages<uint8_t>(ratio[0], ratio[1]);
        expect_averages<uint16_t>(ratio[0], ratio[1]);
    }
}

TEST_P(EveryLevel, FlatPicturesStayFlat) {
    constexpr int lengths[][2] = {{4160, 4159}, {3228, 3227}, {1080, 719}, {8000, 7999}};
    for (const Kind& kind : kinds)
        for (const auto& length : lengths)
            for (uint16_t value : {uint16_t{65535}, uint16_t{32767}}) {
                const std::vector<uint16_t> src(length[0] * 7, value), expected(length[1] * 6, value);
                Resizer<uint16_t> wide({length[0], 7}, {length[1], 6}, kind),
                    high({7, length[0]}, {6, length[1]}, kind);
                ASSERT_EQ(wide.whole(src.data(), 2 * length[0]), expected) << kind.name << length[0];
                ASSERT_EQ(high.whole(src.data(), 14), expected) << kind.name << length[0];
            }
}

TEST_P(EveryLevel, ResizedPixelsFollowTheLevel) {
    const bool high = GetParam() >= zelCpuLevelSsse3;
    const uint8_t above_half = GetParam() == zelCpuLevelPortable;   // by less than single precision can tell
    const struct {
        Kind kind;
        ZelSize src, dst;
        std::vector<uint8_t> samples, first_row;
    } cases[] = {
        {linear, {2, 2}, {4, 4}, {10, 20, 30, 41}, {10, uint8_t(high ? 13 : 12), 18, 20}},
        {linear, {2, 4}, {1, 3}, {0, 0, 3, 3, 3, 3, 3, 3}, {above_half}},
        {average, {8, 2}, {4, 1}, {1, 1, 1, 2, 3, 2, 4, 3, 0, 0, 2, 1, 2, 3, 3, 4}, {0, 2, 2, 4}},
        {average, {8, 2}, {3, 1}, {0, 0, 1, 1, 1, 7, 0, 0, 0, 0, 0, 0, 1, 7, 0, 0}, {0, 2, 2}},
        {average, {6, 2}, {5, 1}, {0, 0, 1, 3, 0, 0, 0, 0, 0, 2, 0, 0}, {0, 0, uint8_t(high ? 1 : 2), 1, 0}},
        {average, {2, 7}, {1, 1}, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13}, {7}},
    };
    for (const auto& c : cases) {
        Resizer<uint8_t> resizer(c.src, c.dst, c.kind);
        std::vector<uint8_t> found = resizer.whole(c.samples.data(), c.src.width);
        found.resize(c.dst.width);
        EXPECT_EQ(found, c.first_row) << c.kind.name;
    }
}

// Orders of sums, told apart by the last bits of their terms
TEST_P(EveryLevel, WeightedSumsFollowTheLevel) {
    constexpr float small = 0x1p-24f;
    const int32_t index[] = {1};
    const float weights[] = {1, small, 0, small};
    const uint8_t ones[] = {1, 1, 1, 1};
    float sum;
    zelResizeTapsAcross_8u(ones, {4, index, weights, 1}, &sum, 1);
    EXPECT_EQ(sum, GetParam() == zelCpuLevelPortable ? 1 + 2 * small : 1);

    const float terms[] = {2.5f + 4 * small, 1, 0, 0}, shares[] = {1 - small, small, 0, 0};
    const float* const rows[] = {&terms[0], &terms[1], &terms[2], &terms[3]};
    uint8_t pixel;
    zelResizeTapsDown_8u(rows, shares, 4, &pixel, 1);
    EXPECT_EQ(pixel, GetParam() == zelCpuLevelPortable || GetParam() == zelCpuLevelAvx2 ? 3 : 2);
}

// What lies beside a side that isn't declared in memory doesn't matter.
TEST_P(EveryLevel, OnlySidesInMemoryAreRead) {
    constexpr int size = 14, inside = 8, margin = 3, step = 2 * size;
    const auto side_of = [](int x, int y) {
        return (y < margin ? zelBorderInMemoryTop : 0) | (x < margin ? zelBorderInMemoryLeft : 0) |
               (y >= margin + inside ? zelBorderInMemoryBottom : 0) |
               (x >= margin + inside ? zelBorderInMemoryRight : 0);
    };
    for (const Kind& kind : {linear, cubic, lanczos2, lanczos3}) {
        Resizer<uint16_t> resizer({inside, inside}, {13, 13}, kind);
        for (int sides = 0; sides < 0x100; sides += 0x10) {
            std::vector<uint16_t> picture = samples<uint16_t>(size * size);
            const uint16_t* const origin = &picture[margin * size + margin];
            const int border = zelBorderReplicate | sides;
            const std::vector<uint16_t> before = resizer.whole(origin, step, border);
            if (sides == 0xF0) ASSERT_EQ(before, resizer.whole(origin, step, zelBorderInMemory));
            for (int y = 0; y < size; ++y)
                for (int x = 0; x < size; ++x)
                    if (side_of(x, y) & ~sides) picture[y * size + x] ^= 0xFFFF;
            ASSERT_EQ(resizer.whole(origin, step, border), before) << kind.name << ", " << sides;
        }
    }
}

// Weights far outside of 0 to 1 make sums that no integer holds.
TEST_P(EveryLevel, ExtremeCubicsSaturate) {
    const std::vector<uint16_t> src{0, 65535, 65535, 0, 0, 65535, 65535, 0,
                                    0, 65535, 65535, 0, 0, 65535, 65535, 0};
    Resizer<uint16_t> resizer({4, 4}, {3, 4}, {"extreme cubic", zelInterCubicBC, 0, 1e9f, 2});
    const std::vector<uint16_t> out = resizer.whole(src.data(), 8);
    for (uint16_t pixel : out) EXPECT_TRUE(pixel == 0 || pixel == 65535) << pixel;
    EXPECT_EQ(out[1], 65535);
}

// Callers place the source of a tile by this rule.
TEST_P(EveryLevel, TilesBeginInTheSource) {
    const struct {
        Kind kind;
        int src, dst, offset, begin;
    } cases[] = {{nearest, 240, 22, 11, 120}, {linear, 240, 22, 11, 119}, {lanczos3, 240, 22, 11, 119},
                 {average, 240, 22, 11, 120}, {average, 30, 20, 1, 1},    {average, 30, 20, 19, 28}};
    for (const auto& c : cases) {
        Resizer<uint8_t> resizer({c.src, 8}, {c.dst, 8}, c.kind);
        const ZelResizeSpec& spec = *aligned<ZelResizeSpec>(resizer.memory.data());
        EXPECT_EQ(spec.source_of(spec.x, c.offset), c.begin) << c.kind.name;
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

TEST_P(EveryLevel, ResizeBuffersAreAsDocumented) {
    const struct {
        Kind kind;
        int whole, part, three_channels;
    } cases[] = {{nearest, 2304, 704, 2304},    {linear, 4864, 1536, 9984},    {cubic, 7424, 2368, 17664},
                 {lanczos2, 7424, 2368, 17664}, {lanczos3, 9984, 3200, 25344}, {average, 2668, 1004, 7788}};
    for (const auto& c : cases) {
        Resizer<uint8_t> resizer({640, 480}, {320, 240}, c.kind);
        const auto size_for = [&](ZelSize tile, int channels, ZelStatus status) {
            int size = 0;
            EXPECT_EQ(zelImgResizeGetBufferSize(resizer.spec(), tile, channels, &size), status);
            return size;
        };
        EXPECT_EQ(size_for({320, 240}, 1, zelStsNoErr), c.whole) << c.kind.name;
        EXPECT_EQ(size_for({100, 50}, 1, zelStsNoErr), c.part) << c.kind.name;
        EXPECT_EQ(size_for({400, 300}, 1, zelStsSizeWrn), c.whole) << c.kind.name;
        EXPECT_EQ(size_for({320, 240}, 3, zelStsNoErr), c.three_channels) << c.kind.name;
        EXPECT_EQ(size_for({-1, 0}, 2, zelStsNoOperation), 0);
        EXPECT_EQ(size_for({-1, 4}, 2, zelStsNumChannelsErr), 0);
        EXPECT_EQ(size_for({-1, 4}, 1, zelStsSizeErr), 0);
    }
}

// Each call has a later fault as well.
TEST_P(EveryLevel, ResizesRefuseInOrder) {
    Resizer<uint8_t> good({8, 8}, {16, 16}, linear);
    Resizer<uint16_t> wide({8, 8}, {16, 16}, linear), sharp({8, 8}, {16, 16}, cubic);
    std::vector<uint8_t> none(2000), init(2000);
    ZelResizeSpec* const blank = reinterpret_cast<ZelResizeSpec*>(none.data());

    // A refused specification must not pass as a good one later.
    EXPECT_EQ(zelImgResizeLanczosInit_8u({5, 5}, {0, 8}, 4, blank, nullptr), zelStsNullPtrErr);
    EXPECT_EQ(zelImgResizeLanczosInit_8u({5, -5}, {0, 8}, 4, blank, init.data()), zelStsNoOperation);
    EXPECT_EQ(zelImgResizeLanczosInit_8u({5, -5}, {8, 8}, 4, blank, init.data()), zelStsSizeErr);
    EXPECT_EQ(zelImgResizeLanczosInit_8u({3, 3}, {8, 8}, 4, blank, init.data()), zelStsNotSupportedModeErr);
    EXPECT_EQ(zelImgResizeLanczosInit_8u({5, 8}, {8, 8}, 3, blank, init.data()), zelStsSizeErr);
    EXPECT_EQ(zelImgResizeCubicInit_8u({8, 3}, {8, 8}, 0, 0.5f, blank, init.data()), zelStsSizeErr);
    EXPECT_EQ(zelImgResizeSuperInit_8u({8, 8}, {8, 9}, blank), zelStsSizeErr);

    uint16_t src[64]{}, dst[256]{};
    uint8_t buffer[4000];
    const struct {
        ZelResizeSpec* spec;
        int step;
        ZelPoint offset;
        ZelSize size;
        int border, status_8u, status_16u;
    } cases[] = {
        {nullptr, 17, {-1, 0}, {0, 4}, 9, -8, -8},
        {blank, 17, {-1, 0}, {0, 4}, 9, 1, 1},
        {blank, 17, {-1, 0}, {-4, 4}, 9, -17, -17},
        {good.spec(), 17, {-1, 0}, {-4, 4}, 9, -6, -6},
        {good.spec(), 17, {-1, 0}, {4, 4}, 9, -11, -14},
        {wide.spec(), 16, {16, 0}, {4, 4}, 9, -11, -11},
        {sharp.spec(), 16, {0, 0}, {4, 4}, 0x100, -9999, -9999},
        {wide.spec(), 16, {0, 0}, {4, 4}, 0x100, -9999, -225},
        {good.spec(), 16, {0, 0}, {4, 4}, 0x100, -225, -9999},
        {good.spec(), 16, {0, 0}, {4, 4}, 0xF0, -9999, -9999},
        {good.spec(), 16, {0, 0}, {17, 4}, 1, 48, -9999},
        {wide.spec(), 16, {9, 0}, {16, 4}, 1, -9999, 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(
            zelImgResizeLinear_8u_c1(reinterpret_cast<uint8_t*>(src), c.step, reinterpret_cast<uint8_t*>(dst),
                                     32, c.offset, c.size, c.border, nullptr, c.spec, buffer),
            c.status_8u);
        EXPECT_EQ(zelImgResizeLinear_16u_c1(src, c.step, dst, 32, c.offset, c.size, c.border, nullptr, c.spec,
                                            buffer),
                  c.status_16u);
    }
}
}
