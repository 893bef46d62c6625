#include <gtest/gtest.h>

#include <numeric>
#include <thread>

#include "pipelines/still/ipu/extensions.h"
#include "pipelines/still/ull_v1.h"
#include "scenes/soft_ipu.h"
#include "scenes/system_folder.h"
#include "tests/pipelines/still/host.h"
#include "tests/support/same_samples.h"

namespace {
constexpr int width = 320, height = 240;
std::string messages;
ko_qv_env host{nullptr, nullptr, [](const char* line, void*) { messages += line; }};

struct LowLightIpu : testing::Test {
    LowLightIpu() { ko_qv_init(&context, unit.functions(), &host, unit.memory()); }
    ~LowLightIpu() { ko_qv_uninit(context); }

    // Composes with the programs loaded for this picture alone.
    ko_qv_err compose(const Burst& burst) {
        EXPECT_EQ(ko_qv_load_extensions(context), 0);
        const ko_qv_err status = ::compose(context, KO_QV_TARGET_IPU, burst, at_gain(32));
        EXPECT_EQ(ko_qv_unload_extensions(context), 0);
        return status;
    }
    static ko_qv_err compose(const Burst& burst, ko_qv_ull* ull) {
        return ::compose(ull, burst, at_gain(32));
    }
    void expect_nothing_open() const {
        EXPECT_EQ(unit.open_mappings(), 0);
        EXPECT_EQ(unit.open_programs(), 0);
        EXPECT_EQ(unit.open_blocks(), 0);
    }

    // Says so where it is here that the call fails.
    void expect_released(int call, const auto& release) {
        const bool has_failed = unit.calls() > call;
        const ko_qv_err status = release();
        EXPECT_EQ(status, !has_failed && unit.calls() > call ? KO_QV_ERR_GENERAL : 0);
    }

    SoftIpu unit;
    ko_qv_context* context;
};

Burst noisy_burst(const std::vector<double>& shifts) { return ::noisy_burst({width, height}, shifts); }

TEST_F(LowLightIpu, WhateverCallToTheHostFailsNothingStaysOpen) {
    const Burst burst = noisy_burst({0, 3, -2});
    ASSERT_EQ(compose(burst), 0);
    const std::vector<uint8_t> picture = pixels(*burst.out), first = pixels(burst.frames[0]);
    expect_nothing_open();
    int fallbacks = 0;
    for (int call = 0; call == 0 || unit.calls() >= call; ++call) {
        SCOPED_TRACE(call);
        unit.fail_call(call);
        const ko_qv_err loaded = ko_qv_load_extensions(context);
        EXPECT_EQ(loaded, unit.calls() > call ? KO_QV_ERR_GENERAL : 0);
        if (loaded) {
            expect_nothing_open();
            EXPECT_EQ(ko_qv_load_extensions(context), 0);
        }
        ko_qv_ull* ull;
        if (!ko_qv_ull_init(&ull, context, width, height, nullptr, KO_QV_TARGET_IPU)) {
            const ko_qv_err status = compose(burst, ull);
            EXPECT_TRUE(same_samples(*burst.out, status ? first : picture));
            if (status) {
                ++fallbacks;
                EXPECT_EQ(status, KO_QV_ERR_GENERAL);
                EXPECT_EQ(compose(burst, ull), 0);
                EXPECT_TRUE(same_samples(*burst.out, picture));
            }
            expect_released(call, [&] { return ko_qv_ull_uninit(ull); });
        }
        expect_released(call, [&] { return ko_qv_unload_extensions(context); });
        expect_nothing_open();
    }
    EXPECT_GT(fallbacks, 10);
}

TEST_F(LowLightIpu, WhenProgramsRunAndWhatTheyDoToTheirWorkingMemoryDoesNotMatter) {
    const Burst burst = noisy_burst({0, 3, -2});
    ASSERT_EQ(compose(burst), 0);
    const std::vector<uint8_t> picture = pixels(*burst.out), second = pixels(burst.frames[1]);
    unit.run_late(true);
    ASSERT_EQ(compose(burst), 0);
    EXPECT_TRUE(same_samples(*burst.out, picture));
    EXPECT_TRUE(same_samples(burst.frames[1], second));
}

TEST_F(LowLightIpu, FramesAreWarpedAlikeOnEveryUnit) {
    const Burst burst = noisy_burst({0, 3, -2});
    ASSERT_EQ(compose(burst), 0);
    const std::vector<uint8_t> picture = pixels(*burst.out);
    unit.functions()->isp_platform = 47192;
    ASSERT_EQ(compose(burst), 0);
    EXPECT_TRUE(same_samples(*burst.out, picture));
}

TEST_F(LowLightIpu, SmallPicturesAreComposed) {
    EXPECT_EQ(compose(::noisy_burst({64, 64}, {0, 1, -1})), 0);
    EXPECT_EQ(compose(::noisy_burst({100, 80}, {0, 1, -1})), 0);
}

TEST_F(LowLightIpu, StepsAreTimed) {
    const SystemFolder folder("log_dest=0\ntimestamp=on\n");
    ko_qv_uninit(context);
    ko_qv_init(&context, unit.functions(), nullptr, unit.memory());
    EXPECT_EQ(compose(noisy_burst({0, 3, -2})), 0);
    const std::string log = folder.read("qv.log");
    for (const char* step : {" ImReg (01)", " Warping (00)", " MFNR (03)", " SCE (00)"})
        EXPECT_NE(log.find(step), log.npos) << step << "\nin\n" << log;
}

// Frames that needn't be warped lack no half level.
TEST_F(LowLightIpu, PlainWallsStayGrey) {
    const Burst burst(width, height, 3);
    for (uint32_t i = 0; i < 3; ++i)
        render(
            [](double, double) {
                return Rgb{0.4f, 0.4f, 0.4f};
            },
            {identity, sensor_noise(32), 10 + i}, burst.frames[i]);
    ASSERT_EQ(compose(burst), 0);
    const Plane<const uint8_t> colour = nv12_view(*burst.out).chroma;
    double sum = 0;
    for (int y = 0; y < colour.height; ++y)
        sum += std::accumulate(colour.row(y), colour.row(y) + colour.width, 0);
    EXPECT_NEAR(sum / colour.height / colour.width, 128, 0.1);
}

TEST_F(LowLightIpu, TheFirstThreeFramesCountAndThoseThatMovedTooFarDoNot) {
    const Burst three = noisy_burst({0, 3, -2});
    ASSERT_EQ(compose(three), 0);
    const std::vector<uint8_t> picture = pixels(*three.out);
    const Burst five = noisy_burst({0, 3, -2, 1, 2});
    messages = "";
    ASSERT_EQ(compose(five), 0);
    EXPECT_TRUE(same_samples(*five.out, picture));
    EXPECT_NE(messages.find("Maximum number of input frames (3)"), std::string::npos) << messages;

    Burst far = noisy_burst({0, 60, -2}), without = noisy_burst({0, 60, -2});
    without.frames.erase(without.frames.begin() + 1);
    without.postviews.pop_back();
    ASSERT_EQ(compose(far), 0);
    ASSERT_EQ(compose(without), 0);
    EXPECT_TRUE(same_samples(*far.out, *without.out));
}

TEST_F(LowLightIpu, ProgramsStayUntilABurstIsDone) {
    const Burst burst = noisy_burst({0, 3, -2});
    ASSERT_EQ(compose(burst), 0);
    const std::vector<uint8_t> picture = pixels(*burst.out);
    ko_qv_ull* ull;
    ASSERT_EQ(ko_qv_ull_init(&ull, context, width, height, nullptr, KO_QV_TARGET_IPU), 0);
    ASSERT_EQ(ko_qv_load_extensions(context), 0);
    unit.run_late(true);
    {
        const int before = unit.calls();
        std::jthread composing([&] { EXPECT_EQ(compose(burst, ull), 0); });
        while (unit.calls() == before) std::this_thread::yield();
        EXPECT_EQ(ko_qv_unload_extensions(context), 0);
    }
    EXPECT_TRUE(same_samples(*burst.out, picture));
    ko_qv_ull_uninit(ull);
}

TEST_F(LowLightIpu, ProgramsAreLoadedOnceAndNeeded) {
    EXPECT_EQ(ko_qv_load_extensions(context), 0);
    EXPECT_EQ(unit.open_programs(), 3);
    unit.fail_call(0);   // no call is made
    EXPECT_EQ(ko_qv_load_extensions(context), 0);
    unit.fail_call(-1);
    EXPECT_EQ(ko_qv_unload_extensions(context), 0);
    unit.fail_call(0);
    EXPECT_EQ(ko_qv_unload_extensions(context), 0);
    unit.fail_call(-1);
    const Burst burst = noisy_burst({0, 3});
    ko_qv_ull* ull;
    ASSERT_EQ(ko_qv_ull_init(&ull, context, width, height, nullptr, KO_QV_TARGET_IPU), 0);
    EXPECT_EQ(compose(burst, ull), KO_QV_ERR_GENERAL);
    EXPECT_TRUE(same_samples(*burst.out, burst.frames[0]));
    ko_qv_ull_uninit(ull);

    ko_qv_context* without;
    ko_qv_init(&without, nullptr, &host, nullptr);
    for (ko_qv_context* const wrong : {without, static_cast<ko_qv_context*>(nullptr)}) {
        EXPECT_EQ(ko_qv_load_extensions(wrong), KO_QV_ERR_ARGUMENT);
        EXPECT_EQ(ko_qv_unload_extensions(wrong), KO_QV_ERR_ARGUMENT);
    }
    ko_qv_uninit(without);
}
}
