#include "pipelines/still/ull_v1.h"

#include <gtest/gtest.h>

#include <cmath>

#include "core/log.h"
#include "scenes/qvf.h"
#include "scenes/system_folder.h"
#include "tests/pipelines/still/host.h"
#include "tests/support/same_samples.h"

namespace {
constexpr int width = 640, height = 480;
constexpr ZelSize size{width, height};
std::string messages;
ko_qv_env host{nullptr, nullptr, [](const char* line, void*) { messages += line; }};

struct LowLight : testing::Test {
    explicit LowLight(const char* configuration = "") : folder(configuration) {
        messages = "";
        ko_qv_init(&context, nullptr, &host, nullptr);
    }
    ~LowLight() { ko_qv_uninit(context); }

    std::vector<uint8_t> composed(Burst& burst, const std::vector<uint32_t>& ignored = {}) {
        config.ignore_frames = ignored.empty() ? nullptr : ignored.data();
        EXPECT_EQ(compose(context, KO_QV_TARGET_CPU, burst, config), 0);
        return pixels(*burst.out);
    }

    const SystemFolder folder;
    ko_qv_context* context;
    ko_qv_ull_runtime_config config{7, 16, 2, 8, 9, 10, 11, nullptr, 0};
};

Burst noisy_burst(const std::vector<double>& shifts, float gain = 32) {
    return ::noisy_burst(size, shifts, gain, {100, 60});
}
void remove_frame(Burst& burst, int frame) {
    burst.frames.erase(burst.frames.begin() + frame);
    burst.postviews.erase(burst.postviews.begin() + frame);
}

// Enhancement leaves the truth on purpose, so pictures are compared with what becomes of four true frames.
TEST_F(LowLight, BurstsLoseTheirNoise) {
    Burst burst = noisy_burst({0, 5, -4, 7}), truth = noisy_burst({0}, 0), first = noisy_burst({0});
    for (Burst* copies : {&truth, &first}) {
        copies->frames.resize(4, copies->frames[0]), copies->postviews.resize(4, copies->postviews[0]);
        composed(*copies);
    }
    composed(burst);
    EXPECT_GT(luma_psnr(*burst.out, *truth.out) - luma_psnr(*first.out, *truth.out), 5);
    EXPECT_GT(chroma_psnr(*burst.out, *truth.out) - chroma_psnr(*first.out, *truth.out), 3.5);
}

TEST_F(LowLight, FramesThatAreLeftOutLeaveNoTrace) {
    for (int frame = 0; frame < 4; ++frame) {
        Burst burst = noisy_burst({0, 0, 0, 0});
        std::vector<uint32_t> ignored(4);
        ignored[frame] = 5;
        const std::vector<uint8_t> without = composed(burst, ignored);
        remove_frame(burst, frame);
        EXPECT_EQ(composed(burst, {0, 0, 0}), without) << frame;
    }
    Burst far = noisy_burst({0, 3, 90, -2});
    const std::vector<uint8_t> without = composed(far);
    remove_frame(far, 2);
    EXPECT_EQ(composed(far), without);

    Burst pair = noisy_burst({0, 0});
    const std::vector<uint8_t> alone = composed(pair, {1, 1});
    remove_frame(pair, 1);
    EXPECT_EQ(composed(pair), alone);
}

TEST_F(LowLight, AFrameThatIsLeftOutStandsInForNothing) {
    Burst burst = noisy_burst(std::vector<double>(9));
    const std::vector<uint8_t> last = composed(burst, {1, 1, 1, 1, 1, 1, 1, 1, 0});
    std::swap(burst.frames[0], burst.frames[8]);
    EXPECT_EQ(composed(burst, {0, 1, 1, 1, 1, 1, 1, 1, 1}), last);

    const std::vector<uint8_t> switched_off = qvf(707, UllTuning{.level = 0});
    const ko_qv_binary_data tuning{switched_off.data(), uint32_t(switched_off.size())};
    const uint32_t ignored[9] = {1, 1};
    config.ignore_frames = ignored;
    ASSERT_EQ(compose(context, KO_QV_TARGET_CPU, burst, config, &tuning), 0);
    EXPECT_TRUE(same_samples(*burst.out, pixels(burst.frames[2])));
    EXPECT_TRUE(same_samples(*burst.out_postview, pixels(burst.postviews[2])));
}

TEST_F(LowLight, EightFramesAreTheMost) {
    Burst burst = noisy_burst(std::vector<double>(9));
    const std::vector<uint8_t> nine = composed(burst, std::vector<uint32_t>(9));
    EXPECT_NE(messages.find("Maximum number of input frames (8) has been exceeded."), std::string::npos);
    remove_frame(burst, 8);
    EXPECT_EQ(composed(burst, std::vector<uint32_t>(8)), nine);
}

// Any target, one step of which fails.
struct Broken : UllV1Composition {
    Broken(std::unique_ptr<UllV1Composition> whole, int step)
        : whole_(std::move(whole)), broken_step_(step) {}
    void pass(int step) const {
        if (step == broken_step_) throw std::bad_alloc();
    }
    std::vector<GlobalMotion> align() override { return pass(0), whole_->align(); }
    std::vector<Frame> burst() override { return whole_->burst(); }
    void blend(const MfnrSettings& settings) override { whole_->blend(settings), pass(1); }
    void enhance(const ko_qv_sce_settings& settings) override { whole_->enhance(settings), pass(2); }
    Frame picture() override { return whole_->picture(); }

  private:
    const std::unique_ptr<UllV1Composition> whole_;
    const int broken_step_;
};

// The output may be the first frame itself.
TEST_F(LowLight, AFailedStepLeavesTheFirstFrame) {
    Burst burst = noisy_burst({0, 2, -2});
    const std::vector<uint8_t> expected = composed(burst), first = pixels(burst.frames[0]);
    burst.out = &burst.frames[0];
    for (int step = 0; step < 3; ++step) {
        const UllV1Target broken = [&](std::span<const Frame> burst) {
            return std::make_unique<Broken>(ull_v1_cpu()(burst), step);
        };
        UllV1 ull(ull_v1_defaults, size, broken, 3);
        EXPECT_EQ(compose(&ull, burst, config), KO_QV_ERR_NOMEMORY) << step;
        EXPECT_TRUE(same_samples(*burst.out, first)) << step;
        EXPECT_TRUE(same_samples(*burst.out_postview, burst.postviews[0])) << step;
    }
    EXPECT_EQ(composed(burst), expected);
}

TEST(LowLightSettings, FollowTuningAndGain) {
    using Bytes = std::vector<uint8_t>;
    const Bytes defaults{1, 0, 110, 100, 127, 200, 162, 0, 0xAF, 0x1A};
    const struct {
        const char* name;
        Bytes record;
        float gain_1, gain_2;
        size_t frames;
        double noise, ghost_ratio;
        int epsilon, chroma_epsilon;
        float gce_p, gce_y_high, de_thr_high;
    } cases[] = {
        {"no record", {}, 16, 2, 4, 73.62, 1.398, 73, 73, 0.2941f, 0.9f, 6.843f},
        {"the defaults", defaults, 32, 1, 4, 73.62, 1.398, 73, 73, 0.2941f, 0.9f, 6.843f},
        {"level 1: no other noise",
         {1, 0, 255, 255, 0, 0, 1, 0, 1, 0},
         32,
         1,
         4,
         73.62,
         1,
         73,
         23,
         0.2941f,
         0.9f,
         15.9f},
        {"level 2: all bytes", {2, 0, 0, 0, 255, 0, 0, 1, 0, 0x80}, 32, 1, 4, -224, 1.7, 0, 2, 1, 0.9f, 1},
        {"a second gain of 3", defaults, 1, 3, 4, 55.27, 1.398, 55, 55, 0.2941f, 0.004f, 6.843f},
        {"one frame", defaults, 1, 1, 1, 54, 1.398, 54, 53, 0.2941f, 0.004f, 6.843f},
        {"no gain", defaults, 0, 1, 4, 53.37, 1.398, 53, 53, 0.2941f, 0.9f, 6.843f},
        {"endless gain", defaults, INFINITY, 1, 4, INFINITY, 1.398, 65535, 65535, 0.2941f, 0.9f, 6.843f},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Bytes container = c.record.empty() ? Bytes() : qvf({{707, c.record}});
        const ko_qv_binary_data data{container.data(), uint32_t(container.size())};
        ko_qv_ull_runtime_config config{};
        config.gain_factor_1 = c.gain_1, config.gain_factor_2 = c.gain_2;
        const UllV1Settings s = ko_qv_set_algo_params(ull_v1_tuning_from(&data), config, c.frames);
        if (std::isfinite(c.noise)) EXPECT_NEAR(s.mfnr.noise_sigma, c.noise, 0.01);
        EXPECT_NEAR(s.mfnr.ghost_ratio, c.ghost_ratio, 1e-4);
        EXPECT_EQ(s.mfnr.epsilon, c.epsilon);
        EXPECT_EQ(s.sce.chroma_epsilon, c.chroma_epsilon);
        EXPECT_NEAR(s.sce.gce_p, c.gce_p, 1e-4);
        EXPECT_NEAR(s.sce.gce_y_high, c.gce_y_high, 1e-4);
        EXPECT_NEAR(s.sce.de_thr_high, c.de_thr_high, 1e-3);
    }
}

struct LowLightDumps : LowLight {
    LowLightDumps() : LowLight("dump=4000\n") {}
};
TEST_F(LowLightDumps, CarryTheConfiguration) {
    Burst burst = noisy_burst({0, 0});
    composed(burst);
    for (const char* name : {"in0", "in1", "out"}) {
        const std::string bytes =
            folder.read(("ull_" + ko_qv_log_get_timestamp() + "_640x480_P420_" + name + ".yuv").c_str());
        ASSERT_EQ(bytes.size(), size_t(width * height * 3 / 2 + 34)) << name;
        EXPECT_EQ(bytes.substr(width * height * 3 / 2), std::string("FTRNV2"
                                                                    "\7\0\0\0"
                                                                    "\0\0\x80\x41"
                                                                    "\0\0\0\x40"
                                                                    "\x8\0\0\0"
                                                                    "\x9\0\0\0"
                                                                    "\xA\0\0\0"
                                                                    "\xB\0\0\0",
                                                                    34))
            << name;
    }
}
}
