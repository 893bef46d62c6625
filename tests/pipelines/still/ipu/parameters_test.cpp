#include "pipelines/still/ipu/parameters.h"

#include <gtest/gtest.h>

#include "scenes/soft_ipu.h"

namespace {
TEST(IpuPrograms, AreNamedAfterTheUnit) {
    const struct {
        uint32_t platform, revision, major, minor;
        const char *first, *last;
    } cases[] = {
        {47193, 5, 2, 1, "multires_v2_vrk21_47193", "sce_em_vrk21_47193"},
        {58206, 0, 2, 1, "multires_v2_vrk21_47193", "sce_em_vrk21_47193"},
        {58206, 1, 2, 1, "multires_v2_vrk21_47192q5", "sce_em_vrk21_47192q5"},
        {12345, 0, 2, 1, "multires_v2_vrk21_47192q5", "sce_em_vrk21_47192q5"},
        {47193, 0, 3, 1, nullptr, nullptr},
        {47193, 0, 2, 0, nullptr, nullptr},
    };
    for (const auto& [platform, revision, major, minor, first, last] : cases) {
        ko_qv_acceleration_api unit{};
        unit.isp_platform = platform, unit.isp_platform_revision = revision;
        unit.isp_version_major = major, unit.isp_version_minor = minor;
        EXPECT_STREQ(ko_qv_isp_firmware_name(unit, IpuProgramId::pyramids), first) << platform;
        EXPECT_STREQ(ko_qv_isp_firmware_name(unit, IpuProgramId::lasting_enhancement), last) << platform;
    }
}

// Words of a program's parameters, by their number
template <class Parameters>
void expect_words(const IpuStage<Parameters>& stage, std::initializer_list<std::pair<int, int>> words) {
    const auto* const all = reinterpret_cast<const int32_t*>(&stage.parameters());
    for (const auto& [index, value] : words) EXPECT_EQ(all[index], value) << "word " << index;
}

template <class Parameters> struct StageFor : IpuStage<Parameters> {
    explicit StageFor(ZelSize picture) : IpuStage<Parameters>(nullptr) {
        this->parameters() = {};
        this->parameters().picture = IpuGeometry(picture);
    }
};

TEST(IpuParameters, DescribeTheWarp) {
    ko_qv_context context{};
    SoftIpu unit;
    context.acceleration = unit.functions();
    const IpuStage<WarpingParameters> stage(nullptr);
    for (const auto& [width, parts, columns] : {std::tuple(7552, 1, 118), {7553, 2, 120}}) {
        const IpuGrid grid(&context, {width, 1000});
        const uint32_t picture = 77;
        fw_init_set_args_warping(stage, {width, 1000}, {&grid, 1}, {&picture, 1}, 99);
        // Padded by 3.9 %, in blocks of 128x64
        expect_words(stage, {{3, 1}, {4, width}, {5, 1000}, {6, width == 7552 ? 7552 : 7616}});
        expect_words(stage, {{8, 1024 + 2 * 64}, {11, columns}, {12, 32}, {13, 32 * columns}});
        expect_words(stage,
                     {{15, 64}, {18, 4}, {31, parts}, {32, 2}, {33, 1}, {35, 1}, {36, 1}, {37, columns + 1}});
        expect_words(stage, {{87, int(grid.x_mapping.address())}, {107, 77}, {117, 99}});
    }
}

TEST(IpuParameters, DescribeTheDeghosting) {
    const Distribution even = [] {
        Distribution shares;
        for (int i = 0; i < 256; ++i) shares[i] = (i + 1) << 20;
        return shares;
    }();
    const RgbDistributions same{even, even, even};
    const std::array params{DeghostParams({true, 145, 145}, same, same, 1000000),
                            DeghostParams({false, 145, 145}, same, same, 1000000)};
    for (const auto& [width, stripes, last] : {std::tuple(896, 1, 896), {897, 2, 1}}) {
        const StageFor<DeghostingParameters> stage({width, 100});
        fw_init_set_args_deghost(stage, params);
        // Gains of 20 and 40 in a window of 9, of 150 in one of 81
        expect_words(stage, {{3, 2}, {4, 20 * 512 / 9}, {5, 40 * 512 / 9}, {8, 7585}, {11, 7585}});
        // Differences from 5 to 12 and 17, and the slopes between them
        expect_words(stage, {{12, 12}, {13, 17}, {14, 5}, {15, 5}, {20, 4662}, {21, 2720}, {24, 7}});
        expect_words(stage, {{28, 230}, {29, 245}, {30, 0}, {31, 3}, {40, 230}, {52, 1}, {53, 0}});
        expect_words(stage, {{54, width}, {63, stripes}, {64, last}});
        EXPECT_EQ(stage.tables().match[1][2].rows[31][15][7], 255);
    }
}

TEST(IpuParameters, DescribeTheFusion) {
    const StageFor<LumaParameters> luma({4000, 15});
    LumaBlendSettings settings;
    settings.sharpness = 9;
    fw_init_set_args_lumaproc(luma, ExposureWeights(settings));
    expect_words(luma, {{3, 3}, {4, 3}, {5, 4000}, {6, 15}, {7, 4032}, {32, 4}, {33, 9}});
    expect_words(luma, {{8, 3}, {9, 2}, {10, 1}, {11, 1}, {12, 0}});   // stripes of 1920 columns
    for (const auto& copy : luma.tables().dark.rows[13]) EXPECT_EQ(copy[4], 4096);   // for a luma of 108
    EXPECT_EQ(luma.tables().middle.rows[10][0][0], 6553);

    const StageFor<ChromaParameters> chroma({4000, 15});
    fw_init_set_args_chromaproc(chroma, ChromaBlendSettings(195, 95), {});
    expect_words(chroma, {{3, 4000}, {6, 234}, {7, 80}, {8, 250}, {9, 112}, {10, 255}, {11, 255}});
    expect_words(chroma, {{12, 50}, {13, 0}, {14, -205}, {15, -255}, {16, 4}, {17, 5}});
    EXPECT_EQ(chroma.tables().reciprocal.rows[12][0][4], 2621);   // of 100
}

TEST(IpuParameters, DescribeTheBlend) {
    MfnrSettings settings;
    settings.noise_sigma = 74;
    settings.epsilon = 73;
    settings.ghost_ratio = 1.5;
    for (const auto& [width, parts, last] : {std::tuple(1792, 1, 256), {1793, 2, 1}}) {
        const StageFor<BlendParameters> stage({width, 8});
        fw_init_set_args_mfnr(stage, settings);
        expect_words(stage, {{3, width}, {8, 6144}, {9, 0}, {11, parts}, {13, 1}, {14, 1}, {16, 6 + parts}});
        expect_words(stage, {{18, 1}, {19, 1}, {20, last}, {21, 8}});
        std::array<int, 256> noise, weights;
        stage.tables().luma_noise.read(noise);
        stage.tables().weights[1].read(weights);
        EXPECT_EQ(noise[0], 0);
        EXPECT_EQ(noise[1], 851);   // 16384 * 4 / 77
        EXPECT_EQ(weights[0], 8191);
        EXPECT_EQ(weights[23], 3117);   // exp(-0.966)
        std::array<int, 384> reciprocals;
        stage.tables().reciprocals.read(reciprocals);
        const std::pair<int, int> points[] = {{0, 8191},   {1, 8191},   {2, 4096},   {3, 2731},
                                              {5, 1638},   {126, 65},   {127, 65},   {128, 8191},
                                              {130, 8191}, {131, 5461}, {133, 3277}, {383, 64}};
        for (const auto& [x, y] : points) EXPECT_EQ(reciprocals[x], y) << x;
    }
}

TEST(IpuParameters, DescribeTheEnhancement) {
    const StageFor<EnhancementParameters> stage({257, 4000});
    fw_init_set_args_sce(stage, SceNumbers(ko_qv_sce_settings{}));
    expect_words(stage, {{3, 257}, {4, 4000}, {5, 320}, {6, 384}, {7, 232}, {8, 384}});   // picture, scratch
    expect_words(stage,
                 {{11, 2}, {12, 1}, {14, 2}, {15, 1}, {16, 1}, {17, 1}, {18, 157}, {21, 4096}, {22, 300}});
    expect_words(stage, {{26, 512}, {30, 204}, {31, 20}, {32, 4096}, {33, 204}, {34, 593}, {35, 741}});
    EXPECT_EQ(stage.tables().reciprocal.rows[16][0][0], 2048);
}
}
