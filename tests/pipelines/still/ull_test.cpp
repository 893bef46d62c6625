#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "core/frame.h"
#include "core/opencl/device.h"
#include "pipelines/still/ull_v2.h"
#include "scenes/qvf.h"
#include "scenes/system_folder.h"
#include "tests/pipelines/still/host.h"
#include "tests/support/same_samples.h"

namespace {
constexpr int width = 640, height = 480;
constexpr ZelSize size{width, height};

struct Ull : testing::Test {
    Ull() { ko_qv_init(&context, nullptr, nullptr, nullptr); }
    ~Ull() { ko_qv_uninit(context); }

    // Composes once; `level` 0 asks for the first frame alone. `enhancement` moves tones on purpose.
    ko_qv_err compose(Burst& burst, float gain, uint16_t level = 1, uint8_t enhancement = 0) {
        const auto container = qvf(707, UllTuning{.level = level, .enhancement_strength = enhancement});
        const ko_qv_binary_data tuning{container.data(), uint32_t(container.size())};
        return ::compose(context, KO_QV_TARGET_REFERENCE_V2, burst, at_gain(gain), &tuning);
    }

    const SystemFolder folder;
    ko_qv_context* context;
};

TEST_F(Ull, BurstsLoseTheirNoise) {
    const StillLife scene(width, height, 1);
    Burst truth(width, height, 1);
    render([&](double x, double y) { return scene(x, y, 200); }, {}, truth.frames[0]);
    for (const auto& [count, luma_gain] : {std::pair{3, 6.5}, {6, 7.5}}) {
        Burst burst = noisy_burst(size, std::vector<double>(count));
        ASSERT_EQ(compose(burst, 32), 0);
        EXPECT_GT(luma_psnr(*burst.out, truth.frames[0]) - luma_psnr(burst.frames[0], truth.frames[0]),
                  luma_gain);
        EXPECT_GT(chroma_psnr(*burst.out, truth.frames[0]) - chroma_psnr(burst.frames[0], truth.frames[0]),
                  7);
        const std::vector<uint8_t> first = pixels(*burst.out), expected = pixels(truth.frames[0]);
        const auto sum = [](const std::vector<uint8_t>& v) {
            return std::accumulate(v.begin(), v.end(), 0.0);
        };
        EXPECT_NEAR(sum(first) / first.size(), sum(expected) / expected.size(), 0.1);   // no tint
        ASSERT_EQ(compose(burst, 32), 0);
        EXPECT_TRUE(same_samples(*burst.out, first));
    }
}

double luma_deviation(const ko_frame& frame, int columns = width) {
    double sum = 0, squares = 0;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < columns; ++x) {
            const int luma = luma_at(frame, x, y);
            sum += luma, squares += luma * luma;
        }
    const double count = columns * height, mean = sum / count;
    return std::sqrt(squares / count - mean * mean);
}

// Nothing there tells how the frames lie on each other.
struct PlainWall : Ull {
    PlainWall() {
        for (uint32_t i = 0; i < 3; ++i)
            render(
                [](double, double) {
                    return Rgb{0.4f, 0.4f, 0.4f};
                },
                {identity, sensor_noise(32), 10 + i}, burst.frames[i]);
    }
    Burst burst{width, height, 3};
};

TEST_F(PlainWall, LosesItsNoise) {
    ASSERT_EQ(compose(burst, 32), 0);
    EXPECT_LE(luma_deviation(*burst.out), 0.9);
}

TEST_F(PlainWall, StaysGrey) {
    for (const int target : {KO_QV_TARGET_CPU, KO_QV_TARGET_REFERENCE_V2, KO_QV_TARGET_GPU_V2}) {
        ASSERT_EQ(::compose(context, target, burst, at_gain(32)), 0);
        const Plane<const uint8_t> colour = nv12_view(*burst.out).chroma;
        double sum = 0;
        for (int y = 0; y < colour.height; ++y)
            sum += std::accumulate(colour.row(y), colour.row(y) + colour.width, 0);
        EXPECT_NEAR(sum / colour.height / colour.width, 128, 0.05) << target;
    }
}

// The edge tells how the camera moved, but nothing of a perspective.
TEST_F(Ull, AWallWithOneEdgeLosesItsNoise) {
    constexpr int edge = 400;
    Burst burst(width, height, 3);
    for (uint32_t i = 0; i < 3; ++i)
        render(
            [](double x, double) {
                return Rgb{1, 1, 1} * (x < edge ? 0.4f : 0.2f);
            },
            {camera_motion(width, height, 3.0 * i, 0), sensor_noise(96), 10 + i}, burst.frames[i]);
    for (const int target : {KO_QV_TARGET_CPU, KO_QV_TARGET_REFERENCE_V2}) {
        ASSERT_EQ(::compose(context, target, burst, at_gain(96)), 0);
        EXPECT_LT(luma_deviation(*burst.out, edge - 10), luma_deviation(burst.frames[0], edge - 10) / 3)
            << target;
    }
}

// Small copies of the frames don't show them, and they differ as little as a plain wall does by its noise.
TEST_F(Ull, FineStripesStayWhenTheHandShakes) {
    constexpr double period = 5;
    const auto stripes = [](double x, double y) {
        return Rgb{1, 1, 1} * static_cast<float>(0.3 + 0.2 * std::sin((x + 0.3 * y) * 2 * M_PI / period));
    };
    Burst truth(width, height, 1);
    render(stripes, {}, truth.frames[0]);
    for (const double moved : {period / 2, period * 3 / 4}) {
        Burst burst(width, height, 2);
        for (uint32_t i = 0; i < 2; ++i)
            render(stripes, {camera_motion(width, height, i * moved, 0), sensor_noise(32), 10 + i},
                   burst.frames[i]);
        ASSERT_EQ(compose(burst, 32), 0);
        EXPECT_GT(luma_psnr(*burst.out, truth.frames[0]), 30) << moved;   // 19 to 22 when they wash out
    }
}

// Where the ball was in the other frames, nothing of it may remain.
TEST_F(Ull, WhatMovesAppearsOnce) {
    Burst burst = noisy_burst(size, {0, 0, 0}, 32, {150, 110}),
          still = noisy_burst(size, {0, 0, 0}, 32, {150});
    ASSERT_EQ(compose(burst, 32), 0);
    ASSERT_EQ(compose(still, 32), 0);
    double squares = 0;
    for (int y = 150; y < 234; ++y)
        for (int x = 230; x < 420; ++x) {
            const int difference = luma_at(*burst.out, x, y) - luma_at(*still.out, x, y);
            squares += difference * difference;
        }
    EXPECT_LT(std::sqrt(squares / (84 * 190)), 2.5);   // the noise of one frame in place of three
}

TEST_F(Ull, EnhancementOpensShadows) {
    Burst burst = noisy_burst(size, {0, 0, 0});
    const auto ramp = [&] {   // out of black, at the lower edge of the scene
        double sum = 0;
        for (int y = height - 30; y < height - 5; ++y)
            for (int x = 0; x < width; ++x) sum += luma_at(*burst.out, x, y);
        return sum / (25 * width);
    };
    ASSERT_EQ(compose(burst, 32), 0);
    const double plain = ramp();
    ASSERT_EQ(compose(burst, 32, 1, 255), 0);
    EXPECT_GT(ramp(), plain + 10);
}

TEST_F(Ull, LittleGainShowsTheFirstFrame) {
    Burst burst = noisy_burst(size, {0, 0, 0}, 8);
    ASSERT_EQ(compose(burst, 8), 0);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) ASSERT_EQ(luma_at(*burst.out, x, y), luma_at(burst.frames[0], x, y));
    ASSERT_EQ(compose(burst, 8, 1, 255), 0);   // whose colours don't follow shadows that stay closed
    EXPECT_GT(chroma_psnr(*burst.out, burst.frames[0]), 46);
    ASSERT_EQ(compose(burst, 100, 0), 0);   // switched off by the tuning
    EXPECT_TRUE(same_samples(*burst.out, burst.frames[0]));
    EXPECT_TRUE(same_samples(*burst.out_postview, burst.postviews[0]));
}

TEST_F(Ull, FlatPicturesKeepTheirLevels) {
    Burst burst(width, height, 3);
    for (float gain : {4.0f, 9.0f, 12.0f, 15.9f, 32.0f}) {
        ASSERT_EQ(compose(burst, gain), 0);
        EXPECT_TRUE(same_samples(*burst.out, burst.frames[0])) << gain;
    }
}

TEST_F(Ull, BadFramesAreRefusedAndNothingIsWritten) {
    const Burst large(4 * width, 4 * height + 8, 2);
    using Break = std::function<void(Burst&, float& gain)>;
    const std::pair<const char*, Break> cases[] = {
        {"null data", [](Burst& b, float&) { b.frames[1].data = nullptr; }},
        {"rows that overlap", [](Burst& b, float&) { b.frames[1].stride = width - 1; }},
        {"a block that is too short",
         [](Burst& b, float&) { b.frames[1].size = width * height * 3 / 2 - 1; }},
        {"another size", [](Burst& b, float&) { b.frames[1].height -= 2; }},
        {"another format", [](Burst& b, float&) { b.postviews[0].format = ko_frame_format_yuv420; }},
        {"postviews higher than the frames",
         [&](Burst& b, float&) { b.postviews = large.postviews, b.out_postview = large.out_postview; }},
        {"no frames", [](Burst& b, float&) { b.frames.clear(); }},
        {"eleven frames",
         [](Burst& b, float&) { b.frames.resize(11, b.frames[0]), b.postviews.resize(11, b.postviews[0]); }},
        {"a negative gain", [](Burst&, float& gain) { gain = -1; }},
        {"a gain that is no number", [](Burst&, float& gain) { gain = NAN; }},
    };
    Burst burst = noisy_burst(size, {0, 0}, 16);
    const std::vector<uint8_t> before = pixels(*burst.out);
    const std::vector<ko_frame> frames = burst.frames, postviews = burst.postviews;
    ko_frame* const out_postview = burst.out_postview;
    for (const auto& [name, spoil] : cases) {
        float gain = 16;
        spoil(burst, gain);
        for (const uint16_t level : {0, 1})
            EXPECT_EQ(compose(burst, gain, level), KO_QV_ERR_ARGUMENT) << name;
        burst.frames = frames, burst.postviews = postviews, burst.out_postview = out_postview;
        EXPECT_TRUE(same_samples(*burst.out, before)) << name;
    }
}

TEST_F(Ull, MissingArgumentsAreRefused) {
    const Burst burst(width, height, 2);
    const ko_qv_ull_runtime_config config{};
    ko_qv_ull* ull;
    EXPECT_EQ(ko_qv_ull_init(&ull, nullptr, width, height, nullptr, KO_QV_TARGET_GPU_V2), KO_QV_ERR_ARGUMENT);
    // The processor needs no context.
    ASSERT_EQ(ko_qv_ull_init(&ull, nullptr, width, height, nullptr, KO_QV_TARGET_CPU), 0);
    for (int missing = 0; missing < 6; ++missing) {
        const auto given = [&](int i, auto* argument) { return i == missing ? nullptr : argument; };
        EXPECT_EQ(ko_qv_ull_compose(given(0, ull), given(1, burst.out), given(2, burst.out_postview),
                                    given(3, burst.frames.data()), given(4, burst.postviews.data()), 2,
                                    given(5, &config)),
                  KO_QV_ERR_ARGUMENT)
            << missing;
    }
    EXPECT_EQ(ko_qv_ull_uninit(ull), 0);
    EXPECT_EQ(ko_qv_ull_uninit(nullptr), KO_QV_ERR_ARGUMENT);
    EXPECT_EQ(ko_qv_ull_init(nullptr, context, width, height, nullptr, 0), KO_QV_ERR_ARGUMENT);
}

// Any target, one step of which fails.
struct Broken : UllV2Composition {
    Broken(std::unique_ptr<UllV2Composition> whole, int step)
        : whole_(std::move(whole)), broken_step_(step) {}
    void pass(int step) const {
        if (step == broken_step_) throw std::bad_alloc();
    }
    std::vector<GlobalMotion> align() override { return pass(0), whole_->align(); }
    void blend(const BlendSettings& settings) override { pass(1), whole_->blend(settings); }
    void denoise_luma(const DenoiseLumaSettings& settings) override {
        whole_->denoise_luma(settings), pass(2);
    }
    void denoise_chroma(const DenoiseChromaSettings& settings) override {
        whole_->denoise_chroma(settings), pass(3);
    }
    void finish() override { whole_->finish(), pass(4); }
    std::vector<Frame> burst() override { return whole_->burst(); }
    Frame picture() override { return whole_->picture(); }

  private:
    const std::unique_ptr<UllV2Composition> whole_;
    const int broken_step_;
};

TEST_F(Ull, AFailedStepLeavesTheFirstFrame) {
    Burst burst = noisy_burst(size, {0, 0});
    int broken_step = 0;
    const UllV2Target broken = [&, whole = ull_v2_cpu()](std::span<const Frame> frames,
                                                         Nv12<uint8_t> picture) {
        return std::make_unique<Broken>(whole(frames, picture), broken_step);
    };
    UllV2 ull({}, size, broken);
    const auto compose_with = [&](int step) {
        broken_step = step;
        return ::compose(&ull, burst, at_gain(32));
    };
    for (int step = 0; step < 5; ++step) {
        EXPECT_EQ(compose_with(step), KO_QV_ERR_NOMEMORY) << step;
        EXPECT_TRUE(same_samples(*burst.out, burst.frames[0])) << step;
        EXPECT_TRUE(same_samples(*burst.out_postview, burst.postviews[0])) << step;
        EXPECT_EQ(compose_with(-1), 0) << step;
    }
}

TEST_F(Ull, OpenclGivesTheBytesOfTheProcessor) {
    const struct {
        const char* name;
        ZelSize size;
        float gain, shift;
    } cases[] = {{"odd size, much noise", {641, 483}, 32, 5},
                 {"mixed with the first frame", {500, 386}, 12, 3},
                 {"one frame moved too far", {640, 480}, 96, 60},
                 {"one frame stayed", {400, 300}, 12, 0}};
    for (const int samples_at_once : {64, 1}) {
        opencl_device(*context)->samples_at_once = samples_at_once;
        for (const auto& [name, size, gain, shift] : cases) {
            const auto [w, h] = size;
            const StillLife scene(w, h, 1);
            Burst burst(w, h, 3);
            for (int frame = 0; frame < 3; ++frame) {
                const int i = shift ? frame : frame % 2;   // or the last one equals the first
                render([&](double x, double y) { return scene(x, y, 100 + 50 * i); },
                       {camera_motion(w, h, i == 2 ? shift : i, i), sensor_noise(gain), 7u + i},
                       burst.frames[frame]);
            }
            ASSERT_EQ(::compose(context, KO_QV_TARGET_REFERENCE_V2, burst, at_gain(gain)), 0) << name;
            const std::vector<uint8_t> picture = pixels(*burst.out), small = pixels(*burst.out_postview);
            ASSERT_EQ(::compose(context, KO_QV_TARGET_GPU_V2, burst, at_gain(gain)), 0) << name;
            EXPECT_TRUE(same_samples(*burst.out, picture)) << name << ", " << samples_at_once;
            EXPECT_TRUE(same_samples(*burst.out_postview, small)) << name << ", " << samples_at_once;
        }
    }
    Burst two = noisy_burst(size, {0, 0});
    EXPECT_EQ(::compose(context, KO_QV_TARGET_GPU_V2, two, at_gain(32)), KO_QV_ERR_ARGUMENT);
    EXPECT_EQ(pixels(*two.out), pixels(two.frames[0]));
}

TEST_F(Ull, OtherTargetsAreRefused) {
    // Target 1 would be known if there were an image-processing unit.
    const std::pair<int, int> cases[] = {{1, 16}, {2, 32}, {4, 32}, {7, 16}, {-1, 16}};
    for (const auto& [target, status] : cases) {
        ko_qv_ull* ull = reinterpret_cast<ko_qv_ull*>(1);
        EXPECT_EQ(ko_qv_ull_init(&ull, context, width, height, nullptr, target), status) << target;
        EXPECT_EQ(ull, nullptr);
    }
}
}
