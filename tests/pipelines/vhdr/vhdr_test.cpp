#include "pipelines/vhdr/vhdr.h"

#include <gtest/gtest.h>

#include <cstring>

#include "core/error.h"
#include "core/frame.h"
#include "core/opencl/program.h"
#include "scenes/system_folder.h"
#include "scenes/video.h"
#include "tests/support/guarded_memory.h"
#include "tests/support/opencl_calls.h"
#include "tests/support/threads.h"

namespace {
constexpr int targets[] = {KO_QV_TARGET_REFERENCE_V2, KO_QV_TARGET_GPU_V2};

// The samples of a picture, without what lies between the rows
std::vector<uint8_t> samples(const ko_frame& frame) {
    std::vector<uint8_t> bytes;
    for (const Plane<uint8_t>& plane : view_of(frame).planes)
        for (int y = 0; y < plane.height; ++y)
            bytes.insert(bytes.end(), plane.row(y), plane.row(y) + plane.width);
    return bytes;
}

// Its last sample ends `distance` bytes before an unreadable page.
struct EdgeFrame {
    EdgeFrame(ko_frame_format format, int width, int height, int stride, int distance)
        : frame{this, 0, width, height, format, stride, 0},   // any address tells the size
          memory(size() + distance) {
        frame.data = memory.end() - distance - size();
        std::memset(memory.begin(), 0xAA, memory.end() - memory.begin());
    }
    int64_t size() const {
        const auto& planes = view_of(frame).planes;
        const Plane<uint8_t>& last = planes[2].data ? planes[2] : planes[1];
        return last.row(last.height - 1) + last.width - static_cast<uint8_t*>(frame.data);
    }
    ko_frame frame;
    GuardedMemory memory;
};

using Colours = std::array<Plane<const uint16_t>, 3>;   // red, green and blue

struct Vhdr : testing::Test {
    Vhdr() { ko_qv_init(&context, nullptr, nullptr, nullptr); }
    ~Vhdr() { ko_qv_uninit(context); }

    using Pipeline = std::unique_ptr<ko_qv_vhdr, ko_qv_err (*)(ko_qv_vhdr*)>;
    Pipeline pipeline(int width, int height, int target) {
        ko_qv_vhdr* vhdr;
        EXPECT_EQ(ko_qv_vhdr_v2_init(&vhdr, context, width, height, nullptr, target), 0);
        return {vhdr, ko_qv_vhdr_v2_uninit};
    }

    // Calls check(i, colours) with what each target merges of a video, whose pairs take(i) gives.
    template <class Take, class Check>
    void merge_video(ZelSize size, int pairs, HalfPixels motion, const Take& take, const Check& check) {
        const ZelSize half{(size.width + 1) / 2, (size.height + 1) / 2};
        const Image<uint16_t> luma(size), u(half), v(half);
        for (const VhdrTarget& target : {vhdr_cpu(), vhdr_opencl(*context, size)})
            for (int i = 0; i < pairs; ++i) {
                const auto& [short_one, long_one] = take(i);
                const auto pair =
                    target({{short_one[0], short_one[1]}, {long_one[0], long_one[1]}}, {luma, u, v});
                pair->align(motion, merge_limits({}, 4));
                check(i, pair->merged());
            }
    }
    // The same for a single pair
    template <class Exposure, class Check>
    void merge(const Exposure& short_one, const Exposure& long_one, HalfPixels motion, const Check& check) {
        merge_video(
            short_one[0]->size(), 1, motion, [&](int) { return std::tie(short_one, long_one); },
            [&](int, const Colours& colours) { check(colours); });
    }

    const SystemFolder folder;
    ko_qv_context* context;
};

VideoPair moved_pair(int width, int height, double dx, uint32_t seed = 1) {
    return room_pair(Room(width, height, 3), 4, camera_motion(width, height, dx, -dx / 2), seed);
}

TEST_F(Vhdr, TheWindowHasTextureAndTheRoomNoGhost) {
    constexpr int width = 960, height = 540;
    const Room room(width, height, 3);
    VideoPair pair = moved_pair(width, height, 7.5);
    const ko_vhdr_config config = srgb_video(4);
    const Burst shown(width, height, 1);
    render([&](double x, double y) { return srgb(room.light(x, y, 1), -2); }, {}, shown.frames[0]);
    for (const int target : targets) {
        ASSERT_EQ(
            ko_qv_vhdr_v2_compose(pipeline(width, height, target).get(), &pair.out, pair.frames, &config), 0);
        show(pair.out, *shown.out);
        EXPECT_GT(luma_psnr(*shown.out, shown.frames[0]), 42) << target;
        EXPECT_LT(ghost_at(room, *shown.out, frame_of_short_exposure(width), -2), 0.002) << target;

        const std::vector<uint8_t> first = samples(pair.out);
        const ThreadLimit one(1);
        ASSERT_EQ(
            ko_qv_vhdr_v2_compose(pipeline(width, height, target).get(), &pair.out, pair.frames, &config), 0);
        EXPECT_EQ(samples(pair.out), first) << target;
    }
}

TEST_F(Vhdr, ThingsThatMoveAreSolid) {
    constexpr int width = 320, height = 240;
    constexpr float ratio = 4;
    const ko_vhdr_config config = srgb_video(ratio);
    const Burst shown(width, height, 1);
    // Of white in the long exposure
    for (const float ball : {0.5f, 0.9f}) {
        const float wall = 1.4f - ball;
        const auto take = [&](double place, float exposure, const ko_frame& frame) {
            const auto light = [&](double x, double y) {
                return Rgb{1, 1, 1} * ((std::hypot(x - place, y - 120) < 30 ? ball : wall) * exposure);
            };
            expose(light, identity, 1, frame);
        };
        VideoPair pair(width, height);
        take(220, 1 / ratio, pair.frames[0]);
        take(100, 1, pair.frames[1]);
        const float expected = 255 * srgb({ball / ratio, 0, 0}).r;
        for (const int target : targets) {
            ASSERT_EQ(
                ko_qv_vhdr_v2_compose(pipeline(width, height, target).get(), &pair.out, pair.frames, &config),
                0);
            show(pair.out, *shown.out);
            EXPECT_NEAR(luma_at(*shown.out, 100, 120), expected, 2) << ball << ", target " << target;
        }
    }
}

TEST_F(Vhdr, AllTargetsWriteTheSameBytesAndNoOthers) {
    const auto unchanged = [](ko_vhdr_config&) {};
    const struct {
        const char* name;
        int width, height, padding;   // in bytes
        float ratio;
        void (*change)(ko_vhdr_config&);
    } cases[] = {
        {"one block", 2, 2, 0, 4, unchanged},
        {"a small picture", 64, 48, 4, 1, unchanged},
        {"a part of a vector", 130, 66, 0, 3.7f, unchanged},
        {"a whole picture", 1280, 720, 12, 4, unchanged},
        {"a high ratio", 1280, 720, 0, 16, unchanged},
        {"equal blend limits", 130, 66, 8, 4, [](ko_vhdr_config& c) { c.mrg_blend_thr_low = 255; }},
        {"a white ball that rolls", 1280, 720, 0, 4,
         [](ko_vhdr_config& c) { c.mrg_blend_thr_low = 40, c.mrg_blend_thr_high = 60; }},
        {"no sense in the tables", 130, 66, 0, 4,
         [](ko_vhdr_config& c) {
             const float nonsense[] = {-5, NAN, 1e38f, -1e38f, INFINITY, -INFINITY, 0.5f};
             for (int i = 0; i < 1024; i += 3) c.gtm_cfg.gamma_lut[i] = nonsense[i % 7];
             for (int i = 11; i < 18; ++i) c.gtm_cfg.gain_lut[i] = nonsense[i - 11];
         }},
    };
    const VideoPair room = moved_pair(1280, 720, 7.5);
    for (const auto& c : cases) {
        // Small pictures show the corner of the window.
        const int left = c.width < 1280 ? 752 : 0, top = c.width < 1280 ? 48 : 0,
                  stride = 2 * c.width + c.padding;
        const EdgeFrame exposures[] = {
            {ko_frame_format_nv12_16, c.width, c.height, stride, c.padding ? 2 : 0},
            {ko_frame_format_nv12_16, c.width, c.height, stride, 0}};
        for (int i = 0; i < 2; ++i)
            for (int plane = 0; plane < 2; ++plane) {
                const Plane<uint8_t> from = view_of(room.frames[i]).planes[plane],
                                     to = view_of(exposures[i].frame).planes[plane];
                for (int y = 0; y < to.height; ++y)
                    std::copy_n(from.row(y + top / (plane + 1)) + 2 * left, to.width, to.row(y));
            }
        ko_vhdr_config config = srgb_video(c.ratio);
        c.change(config);
        const GuardedMemory packed(4266);
        std::memcpy(packed.end() - 4266, &config, 4266);

        std::vector<uint8_t> expected;
        // A device that works as a processor, then as a GPU
        for (const auto& [target, at_once] : {std::pair{KO_QV_TARGET_REFERENCE_V2, 64},
                                              {KO_QV_TARGET_GPU_V2, 64},
                                              {KO_QV_TARGET_GPU_V2, 1}}) {
            opencl_device(*context)->samples_at_once = at_once;
            EdgeFrame out(ko_frame_format_yuv420_16, c.width, c.height, stride, 2);
            const ko_frame frames[] = {exposures[0].frame, exposures[1].frame};
            ASSERT_EQ(ko_qv_vhdr_v2_compose(pipeline(c.width, c.height, target).get(), &out.frame, frames,
                                            reinterpret_cast<const ko_vhdr_config*>(packed.end() - 4266)),
                      0)
                << c.name;
            const std::vector<uint8_t> written = samples(out.frame);
            if (expected.empty()) expected = written;
            EXPECT_EQ(written, expected) << c.name << ", " << at_once << " samples at once";
            for (const Plane<uint8_t>& plane : view_of(out.frame).planes)
                for (int y = 0; y < plane.height; ++y) std::memset(plane.row(y), 0xAA, plane.width);
            EXPECT_EQ(std::count(out.memory.begin(), out.memory.end(), 0xAA),
                      out.memory.end() - out.memory.begin())
                << c.name;
        }
    }
}

// Frames come from ever new memory, as a camera's may. The device keeps none of it.
TEST_F(Vhdr, AVideoIsTheSameOnAllTargetsAndLeavesNothingBehind) {
    constexpr int width = 320, height = 240;
    std::vector<VideoPair> video;
    for (int i = 0; i < 20; ++i) video.push_back(moved_pair(width, height, 6 * std::sin(i), i));
    const auto host = pipeline(width, height, KO_QV_TARGET_REFERENCE_V2),
               device = pipeline(width, height, KO_QV_TARGET_GPU_V2);
    const auto references = [&] { return references_to(opencl_device(*context)->context.get()); };
    cl_uint before = 0;
    for (int i = 0; i < 200; ++i) {
        VideoPair pair(width, height);
        for (int f = 0; f < 2; ++f)
            std::memcpy(pair.frames[f].data, video[i % 20].frames[f].data, pair.frames[f].size);
        ASSERT_EQ(ko_qv_vhdr_v2_compose(device.get(), &pair.out, pair.frames, nullptr), 0) << i;
        if (!i) before = references();
        if (i >= 20) continue;
        ASSERT_EQ(ko_qv_vhdr_v2_compose(host.get(), &video[i].out, pair.frames, nullptr), 0) << i;
        EXPECT_EQ(samples(pair.out), samples(video[i].out)) << i;
    }
    EXPECT_LT(references(), before + 20);   // PoCL may still hold some of the last pair
}

TEST_F(Vhdr, WhatIsRefusedChangesNothing) {
    const std::pair<const char*, void (*)(VideoPair&, ko_vhdr_config&)> cases[] = {
        {"8 bits", [](VideoPair& p, ko_vhdr_config&) { p.frames[1].format = ko_frame_format_nv12; }},
        {"another output", [](VideoPair& p, ko_vhdr_config&) { p.out.format = ko_frame_format_nv12_16; }},
        {"a smaller exposure", [](VideoPair& p, ko_vhdr_config&) { p.frames[0].width -= 2; }},
        {"a lower long exposure", [](VideoPair& p, ko_vhdr_config&) { p.frames[1].height -= 2; }},
        {"a smaller output", [](VideoPair& p, ko_vhdr_config&) { p.out.height -= 2; }},
        {"no data", [](VideoPair& p, ko_vhdr_config&) { p.frames[0].data = nullptr; }},
        {"too little data", [](VideoPair& p, ko_vhdr_config&) { p.frames[1].size = 1000; }},
        {"an odd address",
         [](VideoPair& p, ko_vhdr_config&) {
             p.frames[0].data = static_cast<uint8_t*>(p.frames[0].data) + 1;
         }},
        {"an odd stride", [](VideoPair& p, ko_vhdr_config&) { --p.frames[0].stride, p.frames[0].size = 0; }},
        {"odd chroma rows", [](VideoPair& p, ko_vhdr_config&) { p.out.stride -= 2, p.out.size = 0; }},
        {"no short exposure", [](VideoPair&, ko_vhdr_config& c) { c.se_exposure_time = 0; }},
        {"a negative exposure", [](VideoPair&, ko_vhdr_config& c) { c.le_exposure_time = -4; }},
        {"another finest level", [](VideoPair&, ko_vhdr_config& c) { c.gae_pyr_low = 3; }},
        {"a level that isn't there", [](VideoPair&, ko_vhdr_config& c) { c.gae_pyr_high = 7; }},
    };
    constexpr int width = 320, height = 240;
    VideoPair first = moved_pair(width, height, 3, 1), second = moved_pair(width, height, 9, 2);
    const ko_vhdr_config config = srgb_video(4);
    for (const int target : targets) {
        const auto alone = pipeline(width, height, target), disturbed = pipeline(width, height, target);
        for (const Pipeline& p : {std::ref(alone), std::ref(disturbed)})
            ASSERT_EQ(ko_qv_vhdr_v2_compose(p.get(), &first.out, first.frames, &config), 0);
        const std::vector<uint8_t> before = samples(first.out);
        for (const auto& [name, spoil] : cases) {
            const ko_frame frames[] = {first.frames[0], first.frames[1]}, out = first.out;
            ko_vhdr_config spoilt = srgb_video(16);
            spoilt.mrg_blend_thr_low = 7;
            spoil(first, spoilt);
            EXPECT_EQ(ko_qv_vhdr_v2_compose(disturbed.get(), &first.out, first.frames, &spoilt),
                      KO_QV_ERR_GENERAL)
                << name;
            std::copy_n(frames, 2, first.frames), first.out = out;
            EXPECT_EQ(samples(first.out), before) << name;
        }
        // Without a configuration, the last one's limits still hold.
        ASSERT_EQ(ko_qv_vhdr_v2_compose(alone.get(), &second.out, second.frames, nullptr), 0);
        const std::vector<uint8_t> expected = samples(second.out);
        ASSERT_EQ(ko_qv_vhdr_v2_compose(disturbed.get(), &second.out, second.frames, nullptr), 0);
        EXPECT_EQ(samples(second.out), expected);
    }
    EXPECT_EQ(ko_qv_vhdr_v2_compose(nullptr, &first.out, first.frames, &config), KO_QV_ERR_ARGUMENT);
    EXPECT_EQ(ko_qv_vhdr_v2_uninit(nullptr), KO_QV_ERR_ARGUMENT);
    EXPECT_EQ(ko_qv_vhdr_v2_init(nullptr, context, width, height, nullptr, 6), KO_QV_ERR_ARGUMENT);
    const struct {
        int width, height, target;
    } inits[] = {{width, height, 0},
                 {width, height, 2},
                 {width + 1, height, 6},
                 {width, height + 1, 6},
                 {0, height, 6}};
    for (const auto& [w, h, target] : inits) {
        ko_qv_vhdr* vhdr = reinterpret_cast<ko_qv_vhdr*>(1);
        EXPECT_EQ(ko_qv_vhdr_v2_init(&vhdr, context, w, h, nullptr, target), KO_QV_ERR_ARGUMENT);
        EXPECT_EQ(vhdr, nullptr);
    }
}

TEST_F(Vhdr, HostsDecideWhetherAMotionCounts) {
    constexpr int width = 640, height = 480;
    VideoPair pair = moved_pair(width, height, 12);
    const auto composed = [&](void (*change)(ko_vhdr_config&)) {
        ko_vhdr_config config = srgb_video(4);
        change(config);
        const auto vhdr = pipeline(width, height, KO_QV_TARGET_REFERENCE_V2);
        EXPECT_EQ(ko_qv_vhdr_v2_compose(vhdr.get(), &pair.out, pair.frames, &config), 0);
        return samples(pair.out);
    };
    const auto aligned = composed([](ko_vhdr_config&) {});
    const auto as_it_is = composed([](ko_vhdr_config& c) { c.gae_bright_thr_low = 255; });   // no votes
    EXPECT_NE(aligned, as_it_is);
    EXPECT_EQ(as_it_is, composed([](ko_vhdr_config& c) {
                  c.gae_motion_min_area_low = c.gae_motion_min_area_high = 2;
              }));
    // Of levels, the lowest byte counts.
    EXPECT_EQ(aligned, composed([](ko_vhdr_config& c) { c.gae_pyr_low = 258, c.gae_pyr_high = 261; }));
}

// Any target, one step of which fails
struct Broken : VhdrComposition {
    Broken(std::unique_ptr<VhdrComposition> whole, int step) : whole_(std::move(whole)), broken_step_(step) {}
    void pass(int step) const {
        if (step == broken_step_) throw Error(KO_QV_ERR_INTERNAL, "The step is broken.");
    }
    void build_pyramids(float exposure_ratio) override { pass(0), whole_->build_pyramids(exposure_ratio); }
    void find_blocks(int level, std::span<const BlockVector> predictions,
                     std::span<BlockVector> found) override {
        pass(1), whole_->find_blocks(level, predictions, found);
    }
    Plane<const uint8_t> long_level(int level) override { return pass(2), whole_->long_level(level); }
    void align(HalfPixels motion, const MergeLimits& limits) override {
        whole_->align(motion, limits), pass(3);
    }
    void merge_and_map_tones(const ToneCurves& curves) override {
        whole_->merge_and_map_tones(curves), pass(4);
    }
    void finish() override { whole_->finish(), pass(5); }
    std::array<Plane<const uint16_t>, 3> merged() override { return whole_->merged(); }

  private:
    const std::unique_ptr<VhdrComposition> whole_;
    const int broken_step_;
};

TEST_F(Vhdr, AFailedStepCostsOnePair) {
    constexpr int width = 320, height = 240;
    VideoPair pair = moved_pair(width, height, 3);
    int broken_step = -1;
    ko_qv_vhdr vhdr(
        [&, whole = vhdr_cpu()](const ExposurePair& frames, const VideoPicture& picture) {
            return std::make_unique<Broken>(whole(frames, picture), broken_step);
        },
        {width, height});
    ASSERT_EQ(ko_qv_vhdr_v2_compose(&vhdr, &pair.out, pair.frames, nullptr), 0);
    const std::vector<uint8_t> expected = samples(pair.out);
    for (int step = 0; step < 6; ++step) {
        broken_step = step;
        EXPECT_EQ(ko_qv_vhdr_v2_compose(&vhdr, &pair.out, pair.frames, nullptr), KO_QV_ERR_INTERNAL) << step;
        broken_step = -1;
        std::memset(pair.out.data, 0, pair.out.size);
        EXPECT_EQ(ko_qv_vhdr_v2_compose(&vhdr, &pair.out, pair.frames, nullptr), 0) << step;
        EXPECT_EQ(samples(pair.out), expected) << step;
    }
}

// While this lives, devices have a unit such as the vendor's, made up of a kernel.
struct MotionUnit {
    static inline int users = 0;
    static inline bool works;
    static inline cl_program program;

    static void* create(cl_context, cl_uint type, size_t size, const void* description, cl_int* code) {
        const cl_uint expected[] = {0, 2, 0, 5};
        *code = !works || type || size != sizeof expected || std::memcmp(description, expected, size);
        return *code ? nullptr : (++users, reinterpret_cast<void*>(4711));
    }
    static cl_int release(void*) { return --users, CL_SUCCESS; }
    static void* function(cl_platform_id, const char* name) {
        if (!std::strcmp(name, "clCreateAcceleratorTAVIX")) return reinterpret_cast<void*>(create);
        if (!std::strcmp(name, "clReleaseAcceleratorTAVIX")) return reinterpret_cast<void*>(release);
        return nullptr;
    }
    static cl_program built_in_program(cl_context, cl_uint, const cl_device_id*, const char*, cl_int* code) {
        const auto retain = library_function("libOpenCL.so.1", "clRetainProgram");
        *code = reinterpret_cast<decltype(::clRetainProgram)*>(retain)(program);
        return program;
    }

    const ReplacedCall<decltype(clGetExtensionFunctionAddressForPlatform)> functions{
        &OpenclFunctions::clGetExtensionFunctionAddressForPlatform, function};
    const ReplacedCall<decltype(clCreateProgramWithBuiltInKernels)> programs{
        &OpenclFunctions::clCreateProgramWithBuiltInKernels, built_in_program};
};

TEST_F(Vhdr, AnAcceleratorFindsTheSameMotion) {
    MotionUnit::program = opencl_program(*opencl_device(*context), "tests/pipelines/vhdr/accelerator", "");
    const struct {
        const char* name;
        int width;
        bool works;
    } cases[] = {{"levels without padding", 256, true},
                 {"levels with padding", 330, true},
                 {"a unit that doesn't start", 256, false}};
    for (const auto& c : cases) {
        constexpr int height = 200;
        VideoPair pair = moved_pair(c.width, height, 6);
        const auto compose = [&](int users) {
            const Pipeline vhdr = pipeline(c.width, height, KO_QV_TARGET_GPU_V2);
            EXPECT_EQ(MotionUnit::users, users) << c.name;
            std::memset(pair.out.data, 0, pair.out.size);
            EXPECT_EQ(ko_qv_vhdr_v2_compose(vhdr.get(), &pair.out, pair.frames, nullptr), 0) << c.name;
            return samples(pair.out);
        };
        const std::vector<uint8_t> expected = compose(0);
        const MotionUnit unit;
        MotionUnit::works = c.works;
        EXPECT_EQ(compose(c.works), expected) << c.name;
        EXPECT_EQ(MotionUnit::users, 0) << c.name;
    }
}

// NV12 without colour
template <class Light> std::array<Image<uint16_t>, 2> grey(ZelSize size, const Light& light) {
    std::array<Image<uint16_t>, 2> planes{Image<uint16_t>(size),
                                          Image<uint16_t>({size.width, size.height / 2})};
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) planes[0]->row(y)[x] = std::min(light(x, y), 65535);
    for (int y = 0; y < size.height / 2; ++y) std::fill_n(planes[1]->row(y), size.width, 32768);
    return planes;
}

TEST_F(Vhdr, ShowsWhatMovedOnceAndWhole) {
    constexpr ZelSize size{1000, 300};
    constexpr int in_short = 800, in_long = 150, nearby = 164, ratio = 4;   // where the thing is
    const auto ball = [](int x, int y) { return std::hypot(x, y) < 50; };
    const auto bird = [](int x, int y) { return std::hypot(x, y) < 8; };
    const auto lamp = [](int x, int y) { return std::hypot(x, y) < 6; };
    const auto pole = [](int x, int) { return std::abs(x) < 10; };
    const auto door = [](int x, int) { return std::abs(x) < 130; };
    const struct {
        const char* name;
        bool (*is_thing)(int x, int y);
        int thing, wall;   // in the short exposure; from 16384 on, the long one is white
        int in_short, shown;
    } cases[] = {
        {"black before grey", ball, 200, 10000, in_short, in_long},
        {"black before white", ball, 200, 30000, in_short, in_short},
        {"light grey before white", ball, 12000, 30000, in_short, in_short},
        {"white before black", ball, 30000, 200, in_short, in_short},
        {"a small white one before black", bird, 30000, 200, in_short, in_short},
        {"a tiny one, almost white, before black", lamp, 16380, 200, in_short, in_long},
        {"a thin one before white", pole, 200, 30000, in_short, in_short},
        {"a slow one before white", door, 200, 30000, nearby, nearby},
    };
    for (const auto& c : cases) {
        const auto take = [&](int place, int exposure) {
            return grey(size, [&](int x, int y) {
                return (c.is_thing(x - place, y - 150) ? c.thing : c.wall) * exposure;
            });
        };
        const auto short_one = take(c.in_short, 1), long_one = take(in_long, ratio);
        merge(short_one, long_one, {0, 0}, [&](const Colours& colours) {
            const Plane<const uint16_t> green = colours[1];
            int wrong = 0;
            for (int y = 0; y < size.height; ++y)
                for (int x = 0; x < size.width; ++x) {
                    const int light = c.is_thing(x - c.shown, y - 150) ? c.thing : c.wall;
                    wrong += std::abs(green.row(y)[x] - light) > 50;
                }
            EXPECT_EQ(wrong, 0) << c.name;
        });
    }
}

// A camera that turns leaves the two exposures of an almost level edge a few pixels apart.
TEST_F(Vhdr, ALevelEdgeHasNoNotchesWhereTheCameraTurned) {
    constexpr ZelSize size{1000, 300};
    const auto take = [&](double slope, int exposure) {
        return grey(size, [&](int x, int y) { return (y < 150 + slope * x ? 30000 : 200) * exposure; });
    };
    merge(take(0.02, 1), take(0.026, 4), {0, 0}, [&](const Colours& colours) {
        const auto height = [&](int x) {   // of the wall
            int y = 0;
            while (y < size.height && colours[1].row(y)[x] > 15000) ++y;
            return y;
        };
        for (int x = 1; x < size.width; ++x) ASSERT_LE(std::abs(height(x) - height(x - 1)), 1) << x;
    });
}

// Where nothing moved, the exposures may still differ a little. If one ended at once, a line would show.
TEST_F(Vhdr, AroundWhatMovedTheExposuresFadeIntoEachOther) {
    constexpr ZelSize size{1000, 300};
    constexpr int in_short = 800, in_long = 150, wall = 4000, darker_wall = 3600;
    const auto take = [&](int place, int wall, int exposure) {
        return grey(size, [&](int x, int y) {
            return (std::hypot(x - place, y - 150) < 50 ? 30000 : wall) * exposure;
        });
    };
    merge(take(in_short, wall, 1), take(in_long, darker_wall, 4), {0, 0}, [&](const Colours& colours) {
        const Plane<const uint16_t> green = colours[1];
        EXPECT_NEAR(green.row(150)[in_long], wall, 50);
        int most = 0;
        for (int y = 1; y < size.height; ++y)
            for (int x = 1; x < 2 * in_long; ++x)
                most = std::max({most, std::abs(green.row(y)[x] - green.row(y - 1)[x]),
                                 std::abs(green.row(y)[x] - green.row(y)[x - 1])});
        EXPECT_LT(most, (wall - darker_wall) / 2);
    });
}

TEST_F(Vhdr, AVideoDoesNotFlickerBetweenItsExposures) {
    constexpr ZelSize size{1000, 300};
    constexpr int in_short = 800, in_long = 150;
    const auto take = [&](int wall, int place, int exposure) {
        return grey(size, [&](int x, int y) {
            return (std::hypot(x - place, y - 150) < 50 ? 200 : wall) * exposure;
        });
    };
    // Something moves before a grey wall, or before a white one. The pictures show where it was in the long
    // exposure, or in the short one.
    const std::string walls = "gwgwggggggggg", shown = "lssssssssssll";
    const auto take_pair = [&](int i) {
        const int wall = walls[i] == 'w' ? 30000 : 10000;
        return std::pair(take(wall, in_short, 1), take(wall, in_long, 4));
    };
    merge_video(size, walls.size(), {0, 0}, take_pair, [&](int i, const Colours& colours) {
        EXPECT_EQ(colours[1].row(150)[in_short] < 1000, shown[i] == 's') << i;
    });
}

TEST_F(Vhdr, AFlashInTheLongExposureSpoilsNoPicture) {
    constexpr ZelSize size{1000, 300};
    const auto light = [](int x, int y) { return (x / 20 + y / 20) % 2 ? 3000 : 6000; };
    const auto take = [&](int exposure) {
        return grey(size, [&](int x, int y) { return light(x, y) * exposure; });
    };
    const auto take_pair = [&](int i) { return std::pair(take(1), take(i == 2 ? 24 : 4)); };
    merge_video(size, 4, {0, 0}, take_pair, [&](int i, const Colours& colours) {
        int wrong = 0;
        for (int y = 0; y < size.height; ++y)
            for (int x = 0; x < size.width; ++x) wrong += std::abs(colours[1].row(y)[x] - light(x, y)) > 50;
        EXPECT_EQ(wrong, 0) << i;
    });
}

// All edges differ then, also beside white. Each place looks like one exposure or like the other, but for a
// pixel or two at some edges.
TEST_F(Vhdr, ATurnedCameraTearsNothing) {
    constexpr ZelSize size{1000, 600};
    const auto light = [](double x, double y, double angle) {
        const double dx = x - 500, dy = y - 300, along = x - angle * dy, down = y + angle * dx;
        const bool odd = (int(along + 1000) / 25 + int(down + 1000) / 25) % 2;
        return odd ? 200 : down < 100 ? 30000 : 8000;   // from 16384 on, the long exposure is white
    };
    const auto take = [&](double angle, int exposure) {
        return grey(size, [&](int x, int y) { return light(x, y, angle) * exposure; });
    };
    const auto short_one = take(0.02, 1), long_one = take(0, 4);
    merge(short_one, long_one, {0, 0}, [&](const Colours& colours) {
        int torn = 0;
        for (int y = 0; y < size.height; ++y)
            for (int x = 0; x < size.width; ++x) {
                const int shown = colours[1].row(y)[x];
                torn += std::abs(shown - light(x, y, 0.02)) > 50 && std::abs(shown - light(x, y, 0)) > 50;
            }
        EXPECT_LT(torn, 4000);
    });
}

// It has less noise, also beside what moved. In the short one, light that is up to a sixth off is noise, and
// so are single blocks that are far off.
TEST_F(Vhdr, TheLongExposureShowsWhatStayed) {
    constexpr ZelSize size{640, 400};
    constexpr int in_short = 420, in_long = 220;
    const auto beyond = [](int x, int y, int ball) { return std::hypot(x - ball, y - 200) - 50; };
    const auto wall = [](int y) { return y < 200 ? 6000 : 600; };
    const auto long_one =
        grey(size, [&](int x, int y) { return (beyond(x, y, in_long) < 0 ? 30000 : wall(y)) * 4; });
    const auto short_one = grey(size, [&](int x, int y) {
        if (beyond(x, y, in_short) < 0) return 30000;
        const int column = x / 2, row = y / 2, noise = wall(y) / 6 + 390;
        return wall(y) + ((column + row) % 8 == 0 ? 4000 : (column + row) % 2 ? noise : -noise);
    });
    merge(short_one, long_one, {0, 0}, [&](const Colours& colours) {
        int wrong = 0;
        for (int y = 0; y < size.height; ++y)
            for (int x = 0; x < size.width; ++x)
                if (std::min(beyond(x, y, in_short), beyond(x, y, in_long)) > 20)
                    wrong += std::abs(colours[1].row(y)[x] - wall(y)) > 5;
        EXPECT_EQ(wrong, 0);
        EXPECT_NEAR(colours[1].row(200)[in_short], 30000, 50);
    });
}

// Each thing is as bright as the grey wall in red or in green. Something white moves below it.
TEST_F(Vhdr, ThingsMayDifferInColourAlone) {
    constexpr ZelSize size{640, 240};
    constexpr int in_short = 420, in_long = 220, wall = 10000;
    const struct {
        int luma, v;
        int colour, level;   // where it differs most, and the level that it has there
    } things[] = {{6000, 2853, 1, 3963}, {8000, -2800, 0, 4074}};
    for (const auto& thing : things) {
        const auto take = [&](int place, int exposure) {
            auto planes = grey(size, [&](int x, int y) {
                const bool is_thing = std::abs(x - place) < 40;
                return (is_thing && y < 80 ? thing.luma : is_thing && y > 160 ? 30000 : wall) * exposure;
            });
            for (int y = 0; y < 40; ++y)
                for (int x = place - 40; x < place + 40; x += 2)
                    planes[1]->row(y)[x + 1] += thing.v * exposure;
            return planes;
        };
        merge(take(in_short, 1), take(in_long, 4), {0, 0}, [&](const Colours& colours) {
            EXPECT_NEAR(colours[thing.colour].row(40)[in_short], thing.level, 50);
            EXPECT_NEAR(colours[thing.colour].row(40)[in_long], wall, 50);
        });
    }
}

// Their middle comes from the short exposure, and their border from the long one. Something white moves
// above.
TEST_F(Vhdr, SoftShadowsThatMoveHaveNoEdges) {
    constexpr ZelSize size{1000, 500};
    const auto take = [&](int place, int exposure) {
        return grey(size, [&](int x, int y) {
            if (y < 40) return (std::abs(x - place) < 40 ? 30000 : 6000) * exposure;
            const double shadow = std::max(1 - std::hypot(x - place, y - 270) / 150, 0.0);
            return static_cast<int>(6000 * (1 - 0.6 * shadow)) * exposure;
        });
    };
    merge(take(700, 1), take(300, 4), {0, 0}, [&](const Colours& colours) {
        int steepest = 0;
        for (int y = 80; y < size.height - 1; ++y)
            for (int x = 0; x < size.width - 1; ++x) {
                const uint16_t *const at = colours[1].row(y) + x, *const below = colours[1].row(y + 1) + x;
                steepest = std::max({steepest, std::abs(at[1] - at[0]), std::abs(below[0] - at[0])});
            }
        EXPECT_LT(steepest, 300);
    });
}

// The wall is hardly white. The ball may end where either exposure shows it, and there is nothing beside it.
TEST_F(Vhdr, ThingsThatMoveALittleHaveNoSpecksAroundThem) {
    constexpr ZelSize size{640, 240};
    const auto take = [&](int place, int exposure) {
        return grey(size, [&](int x, int y) {
            return (std::hypot(x - place, y - 120) < 50 ? 200 : 16000 + x % 5 * 200) * exposure;
        });
    };
    const auto short_one = take(324, 1), long_one = take(320, 4);
    merge(short_one, long_one, {0, 0}, [&](const Colours& colours) {
        const Plane<const uint16_t> green = colours[1];
        for (int y = 0; y < size.height; ++y)
            for (int x = 0; x < size.width; ++x) {
                const double beyond = std::hypot(x - 322, y - 120) - 50;
                if (std::abs(beyond) > 3) ASSERT_EQ(green.row(y)[x] < 15000, beyond < 0) << x << ", " << y;
            }
    });
}

TEST_F(Vhdr, ShowsTheMergedPicture) {
    constexpr ZelSize size{130, 66};
    const struct {
        const char* name;
        int short_one, long_one, merged, tolerance;
    } cases[] = {
        {"the long exposure alone, where nothing is white", 7000, 20000, 5000, 2},
        {"the short one, where noise keeps the long one from white", 21300, 64000, 21300, 400},
        {"both, between the lower threshold and white", 11505, 45620, 11446, 3},
    };
    for (const auto& c : cases) {
        const auto short_one = grey(size, [&](int, int) { return c.short_one; }),
                   long_one = grey(size, [&](int, int) { return c.long_one; });
        merge(short_one, long_one, {0, 0}, [&](const Colours& colours) {
            for (const Plane<const uint16_t>& colour : colours)
                for (int y = 0; y < size.height; ++y)
                    for (int x = 0; x < size.width; ++x)
                        ASSERT_NEAR(colour.row(y)[x], c.merged, c.tolerance) << c.name;
        });
    }
}

// Beyond where the shifted short exposure ends, there is only its edge, also beside something that moved.
TEST_F(Vhdr, NothingIsSmearedAtTheEdgeBesideWhatMoved) {
    constexpr ZelSize size{640, 240};
    constexpr int shift = 20;
    const auto wall = [](int x) { return 3000 + x % 64 * 100; };
    const auto light = [&](int x, int y, int ball) {
        return std::hypot(x - ball, y - 120) < 40 ? 30000 : wall(x);
    };
    const auto long_one = grey(size, [&](int x, int y) { return std::min(4 * light(x, y, 420), 65535); }),
               short_one = grey(size, [&](int x, int y) { return light(x - shift, y, 520); });
    merge(short_one, long_one, {2 * shift, 0}, [&](const Colours& colours) {
        const Plane<const uint16_t> green = colours[1];
        for (int y = 0; y < size.height; ++y)
            for (int x = size.width - shift; x < size.width; ++x)
                ASSERT_NEAR(green.row(y)[x], wall(x), 50) << x << ", " << y;
    });
}

// There, the shifted short exposure has ended. Its mirror image stands for what is white in the long one, and
// is never darker than that.
TEST_F(Vhdr, WhiteAtTheEdgeHasNoStripes) {
    constexpr ZelSize size{320, 240};
    constexpr int white = 16384;   // of the long exposure, in the short one's light
    const auto wall = [](int x, int y) { return 13000 + x % 64 * 100 + y % 64 * 150; };
    const auto mirrored = [](int place, int length) {
        return place < 0 ? -1 - place : std::min(place, 2 * length - 1 - place);
    };
    for (const int shift : {-20, 20}) {
        const auto shown = [&](int x, int y) {
            const int column = mirrored(x + shift, size.width), row = mirrored(y + shift, size.height);
            const bool has_ended = column != x + shift || row != y + shift;
            return std::max(wall(column, row), has_ended ? white : 0);
        };
        const auto short_one = grey(size, wall),
                   long_one = grey(size, [&](int x, int y) { return 4 * shown(x, y); });
        merge(short_one, long_one, {2 * shift, 2 * shift}, [&](const Colours& colours) {
            for (int y = 0; y < size.height; ++y)
                for (int x = 0; x < size.width; ++x)
                    ASSERT_NEAR(colours[1].row(y)[x], shown(x, y), 50) << shift << ": " << x << ", " << y;
        });
    }
}

TEST(VhdrLog, TracesTheConfigurationAndDumpsPictures) {
    const SystemFolder folder("log_dest=0\nprint_vhdr_compose=on\ndump=d\n");
    ko_qv_context* context;
    ko_qv_init(&context, nullptr, nullptr, nullptr);
    VideoPair pair = moved_pair(130, 66, 0);
    const ko_vhdr_config config = srgb_video(4);
    ko_qv_vhdr* vhdr;
    ASSERT_EQ(ko_qv_vhdr_v2_init(&vhdr, context, 130, 66, nullptr, KO_QV_TARGET_REFERENCE_V2), 0);
    EXPECT_EQ(ko_qv_vhdr_v2_compose(vhdr, &pair.out, pair.frames, &config), 0);
    ko_qv_vhdr_v2_uninit(vhdr);
    ko_qv_uninit(context);

    const std::string log = folder.read("qv.log"), tag = "[I][KO_QV_VHDR_v2::]";
    int lines = 0;
    for (size_t at = log.find(tag); at != log.npos; at = log.find(tag, at + 1)) ++lines;
    EXPECT_EQ(lines, 128) << log;
    EXPECT_NE(log.find("DS: nf 0\n"), log.npos) << log;
    std::map<std::string, int> sizes;   // by name, without the time before it
    for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
        const std::string name = entry.path().filename();
        if (const size_t at = name.find("_DUMP"); at != name.npos)
            sizes[name.substr(at + 1)] = entry.file_size();
    }
    const std::map<std::string, int> expected{{"DUMP_INPUT_IMAGES_0.bin", pair.frames[0].size},
                                              {"DUMP_INPUT_IMAGES_1.bin", pair.frames[1].size},
                                              {"DUMP_HDR_MERGE_OUTPUT.bin", 3 * 66 * 384},
                                              {"DUMP_GTM_OUTPUT.bin", pair.out.size}};
    EXPECT_EQ(sizes, expected);
}
}
