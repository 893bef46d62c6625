#include <gtest/gtest.h>

#include "core/frame.h"
#include "core/log.h"
#include "core/scale.h"
#include "engines/merge/deghost.h"
#include "pipelines/still/hdr.h"
#include "pipelines/still/hdr_ref.h"
#include "scenes/room.h"
#include "scenes/soft_ipu.h"
#include "scenes/system_folder.h"
#include "spare/warp_ref.h"
#include "tests/pipelines/still/host.h"
#include "tests/support/same_samples.h"

namespace {
struct HdrIpu : testing::Test {
    HdrIpu() { ko_qv_init(&context, unit.functions(), nullptr, unit.memory()); }
    ~HdrIpu() { ko_qv_uninit(context); }

    static ko_qv_err compose(const Burst& burst, ko_qv_hdr* hdr) { return ::compose(hdr, burst); }
    static ko_qv_err compose(const Burst& burst, const HdrTarget& target) {
        ko_qv_hdr hdr(target, {});
        return ::compose(&hdr, burst);
    }
    HdrTarget target() { return hdr_ipu(context, {320, 240}); }
    void expect_nothing_open() const {
        EXPECT_EQ(unit.open_mappings(), 0);
        EXPECT_EQ(unit.open_programs(), 0);
        EXPECT_EQ(unit.open_blocks(), 0);
    }

    SoftIpu unit;
    ko_qv_context* context;
};

Burst shaken_bracket(int width, int height, double dark = 4) {
    return bracket(Room(width, height, 3), camera_motion(width, height, dark, 1, 0.2),
                   camera_motion(width, height, -5, -2, -0.1), 0, 1);
}

// The reference target, but it warps as the unit does, and deghosts with what the unit's program knows.
struct SameAsUnit : HdrReference {
    using HdrReference::HdrReference;
    std::array<GlobalMotion, 2> align(const std::array<Histogram, 3>& histograms) override {
        const std::array<GlobalMotion, 2> motions = HdrReference::align(histograms);
        const ZelSize size = frames_[1].luma.size();
        ko_qv_warp_descr grid(nullptr, size);
        for (int i = 0; i < 2; ++i)
            if (!motions[i].is_lost && ko_qv_warp_calc_coordinates(grid, size, motions[i].motion, 2))
                warp_blocks(frames_[2 * i], grid, 2, aligned_[i]);
        return motions;
    }
    void deghost(const std::array<DeghostParams, 2>& known) override {
        std::array params{by_tables_alone(known[0], frames_[1], aligned_[0]),
                          by_tables_alone(known[1], frames_[1], aligned_[1])};
        for (int i = 0; i < 2; ++i) {
            replace_unseen(frames_[1], params[i], Arithmetic::whole_numbers, aligned_[i]);
            params[i].motion = no_motion;
            allow_beside_white(params[i].tables, is_much_white(frames_[1]));
        }
        HdrReference::deghost(params);
    }
};

TEST_F(HdrIpu, ProgramsGiveThePictureOfTheReferenceTarget) {
    const HdrTarget same = [](const Bracket& frames, Nv12<uint8_t> picture) {
        return std::make_unique<SameAsUnit>(frames, picture);
    };
    const struct {
        int width, height;
        double dark;
    } cases[] = {{1920, 1080, 12}, {1000, 750, 4}, {1001, 751, 4}, {640, 480, 120}};
    for (const auto& [width, height, dark] : cases) {
        const Burst burst = shaken_bracket(width, height, dark);
        ASSERT_EQ(compose(burst, same), 0);
        const std::vector<uint8_t> expected = pixels(*burst.out);
        ASSERT_EQ(compose(burst, target()), 0);
        EXPECT_TRUE(same_samples(*burst.out, expected)) << width << " x " << height << ", " << dark;
    }
}

TEST_F(HdrIpu, WhateverCallToTheHostFailsNothingStaysOpen) {
    const Burst burst = shaken_bracket(160, 120);
    ASSERT_EQ(compose(burst, hdr_ipu(context, {160, 120})), 0);
    const std::vector<uint8_t> picture = pixels(*burst.out), reference = pixels(burst.frames[1]);
    int fallbacks = 0;
    for (int call = 0; call == 0 || unit.calls() >= call; ++call) {
        SCOPED_TRACE(call);
        unit.fail_call(call);
        ko_qv_hdr* hdr;
        if (!ko_qv_hdr_init(&hdr, context, 160, 120, nullptr, KO_QV_TARGET_IPU)) {
            const ko_qv_err status = compose(burst, hdr);
            EXPECT_TRUE(same_samples(*burst.out, status ? reference : picture));
            if (status) {
                ++fallbacks;
                EXPECT_EQ(status, KO_QV_ERR_GENERAL);
                EXPECT_EQ(compose(burst, hdr), 0);
                EXPECT_TRUE(same_samples(*burst.out, picture));
            }
            const bool has_failed = unit.calls() > call;
            const ko_qv_err released = ko_qv_hdr_uninit(hdr);
            EXPECT_EQ(released, !has_failed && unit.calls() > call ? KO_QV_ERR_GENERAL : 0);
        }
        expect_nothing_open();
    }
    EXPECT_GT(fallbacks, 20);
}

TEST_F(HdrIpu, WhenProgramsRunAndWhatTheyDoToTheirWorkingMemoryDoesNotMatter) {
    const Burst burst = shaken_bracket(160, 120);
    ASSERT_EQ(compose(burst, hdr_ipu(context, {160, 120})), 0);
    const std::vector<uint8_t> picture = pixels(*burst.out);
    std::vector<std::vector<uint8_t>> before;
    for (const ko_frame& frame : burst.frames) before.push_back(pixels(frame));
    unit.run_late(true);
    ASSERT_EQ(compose(burst, hdr_ipu(context, {160, 120})), 0);
    EXPECT_TRUE(same_samples(*burst.out, picture));
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(same_samples(burst.frames[i], before[i])) << i;

    // What runs when something fails is waited for.
    for (int call = 0; call < 60; call += 3) {
        ko_qv_hdr* hdr;
        unit.fail_call(-1);
        ASSERT_EQ(ko_qv_hdr_init(&hdr, context, 160, 120, nullptr, KO_QV_TARGET_IPU), 0);
        unit.fail_call(call);
        compose(burst, hdr);
        ko_qv_hdr_uninit(hdr);
        expect_nothing_open();
    }
}

TEST_F(HdrIpu, PyramidsAreDumpedLikeThoseOfTheReferenceTarget) {
    const SystemFolder folder("log_dest=0\ndump=4\n");
    ko_qv_uninit(context);
    ko_qv_init(&context, unit.functions(), nullptr, unit.memory());
    const Burst burst = shaken_bracket(320, 240);
    const auto pyramids = [&](const HdrTarget& target) {
        EXPECT_EQ(compose(burst, target), 0);
        std::string pictures;
        for (const char number : {'1', '2', '3', '4'}) {
            const std::string name =
                "IMG_" + ko_qv_log_get_timestamp() + "_luma_pyr_0" + number + "_320x360.pgm";
            pictures += folder.read(name.c_str());
        }
        return pictures;
    };
    const std::string expected = pyramids(hdr_reference());
    EXPECT_GT(expected.size(), 4u * 320 * 360);
    EXPECT_TRUE(pyramids(target()) == expected);
}

TEST_F(HdrIpu, WhatLumaIsFusedOfIsDumpedLikeThatOfTheReferenceTarget) {
    const SystemFolder folder("log_dest=0\ndump=800\n");
    ko_qv_uninit(context);
    ko_qv_init(&context, unit.functions(), nullptr, unit.memory());
    const Burst burst = shaken_bracket(320, 240);
    const auto dumped = [&](const HdrTarget& target, const std::string& pyramid_size) {
        EXPECT_EQ(compose(burst, target), 0);
        const std::string time = "IMG_" + ko_qv_log_get_timestamp() + "_";
        std::string pictures;
        for (const char number : {'1', '2', '3'})
            pictures += folder.read((time + "lumaproc_in_frame_0" + number + "_320x240.ppm").c_str());
        // Each has the smaller levels elsewhere, but the one of half the size comes first.
        for (const char* name :
             {"lumaproc_in_pyr_01", "lumaproc_in_pyr_02", "lumaproc_in_pyr_03", "lumaproc_out_pyr"}) {
            const std::string pyramid = folder.read((time + name + "_" + pyramid_size + ".pgm").c_str());
            EXPECT_FALSE(pyramid.empty()) << name;
            const size_t header = std::string("P5\n320 180 255\n").size(), row = std::stoi(pyramid_size);
            for (int y = 0; y < 120 && !pyramid.empty(); ++y)
                pictures += pyramid.substr(header + y * row, 160);
        }
        return pictures;
    };
    const HdrTarget same = [](const Bracket& frames, Nv12<uint8_t> picture) {
        return std::make_unique<SameAsUnit>(frames, picture);
    };
    const std::string expected = dumped(same, "384x120");
    EXPECT_GT(expected.size(), 3u * 3 * 320 * 240 + 4 * 160 * 120);
    EXPECT_TRUE(dumped(target(), "320x180") == expected);
}

// The unit reads some frames where they lie, and copies of others.
TEST_F(HdrIpu, FramesMayLieInTheHostsMemoryInAnyForm) {
    constexpr int width = 320, height = 240;
    const auto taken = [] {   // with postviews like those that the centre of a larger frame gets
        Burst burst = shaken_bracket(width, height);
        for (int i = 0; i < 3; ++i)
            scale(nv12_view(burst.frames[i]), nv12_view(burst.postviews[i]), zelInterLinear);
        return burst;
    };
    const Burst burst = taken();
    ASSERT_EQ(compose(burst, target()), 0);
    const std::vector<uint8_t> picture = pixels(*burst.out);
    const struct {
        const char* name;
        int width, height, stride;
    } cases[] = {{"longer rows", width, height, width + 7},
                 {"wider by less than the rows' padding", 340, height, 384},
                 {"larger in both directions", 400, 300, 448}};
    for (const auto& [name, w, h, stride] : cases) {
        Burst other = taken();
        std::vector<std::vector<uint8_t>> blocks;
        for (ko_frame& frame : other.frames) {
            std::vector<uint8_t>& block = blocks.emplace_back(size_t(stride) * (h + h / 2), 0x55);
            const int left = (w - width) / 2, top = (h - height) / 2;
            for (int y = 0; y < height + height / 2; ++y)
                for (int x = 0; x < width; ++x) {
                    const int row = y < height ? top + y : h + top / 2 + y - height;
                    block[size_t(stride) * row + left + x] = luma_at(frame, x, y);
                }
            frame = {block.data(), 0, w, h, ko_frame_format_nv12, stride, 0};
        }
        ASSERT_EQ(compose(other, target()), 0) << name;
        EXPECT_TRUE(same_samples(*other.out, picture)) << name;
    }
}

TEST_F(HdrIpu, ProgramsAreOpenedOnceAndAgainAfterAFailedStart) {
    ko_qv_acceleration_api& functions = *unit.functions();
    static int opened;
    static const auto open = functions.open_firmware;
    opened = 0;
    functions.open_firmware = [](const char* name, uint32_t* size) { return ++opened, open(name, size); };
    const Burst burst = shaken_bracket(320, 240);
    const HdrTarget same = target();
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(compose(burst, same), 0);
        EXPECT_EQ(opened, 5);
    }
    const auto start = functions.start_firmware;
    functions.start_firmware = [](void*, uint32_t) { return -1; };
    EXPECT_EQ(compose(burst, same), KO_QV_ERR_GENERAL);
    functions.start_firmware = start;
    EXPECT_EQ(compose(burst, same), 0);
    EXPECT_EQ(opened, 6);
}

TEST_F(HdrIpu, WhatTheUnitCannotDoIsToldAtOnce) {
    ko_qv_hdr* hdr;
    ko_qv_ull* ull;
    EXPECT_EQ(ko_qv_hdr_init(&hdr, context, INT32_MAX, INT32_MAX, nullptr, KO_QV_TARGET_IPU),
              KO_QV_ERR_ARGUMENT);
    unit.functions()->isp_version_major = 3;   // no program fits
    EXPECT_EQ(ko_qv_hdr_init(&hdr, context, 320, 240, nullptr, KO_QV_TARGET_IPU), KO_QV_ERR_GENERAL);
    EXPECT_EQ(ko_qv_ull_init(&ull, context, 320, 240, nullptr, KO_QV_TARGET_IPU), KO_QV_ERR_GENERAL);
}

TEST_F(HdrIpu, AHostWithoutAUnitIsToldAtOnce) {
    ko_qv_context* without;
    ko_qv_init(&without, nullptr, nullptr, nullptr);
    ko_qv_hdr* hdr;
    EXPECT_EQ(ko_qv_hdr_init(&hdr, without, 320, 240, nullptr, KO_QV_TARGET_IPU), KO_QV_ERR_GENERAL);
    ko_qv_uninit(without);
}
}
