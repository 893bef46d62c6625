#include <gtest/gtest.h>

#include "core/opencl/device.h"
#include "pipelines/still/hdr.h"
#include "scenes/room.h"
#include "tests/pipelines/still/host.h"
#include "tests/support/guarded_memory.h"
#include "tests/support/opencl_calls.h"

namespace {
struct HdrOpencl : testing::Test {
    HdrOpencl() { ko_qv_init(&context, nullptr, nullptr, nullptr); }
    ~HdrOpencl() { ko_qv_uninit(context); }

    struct Result {
        std::vector<uint8_t> picture, postview;
    };
    static Result composed(const HdrTarget& target, const HdrTuning& tuning, const Burst& burst) {
        ko_qv_hdr hdr(target, tuning);
        EXPECT_EQ(compose(&hdr, burst), 0);
        return {pixels(*burst.out), pixels(*burst.out_postview)};
    }

    ko_qv_context* context;
};

struct Difference {
    int largest = 0;
    double share = 0;   // of the bytes
};
Difference difference(const std::vector<uint8_t>& a, const std::vector<uint8_t>& b) {
    Difference result;
    for (size_t i = 0; i < a.size(); ++i) {
        result.largest = std::max(result.largest, std::abs(a[i] - b[i]));
        result.share += double(a[i] != b[i]) / a.size();
    }
    return result;
}

TEST_F(HdrOpencl, GivesTheBytesOfTheProcessor) {
    const HdrTuning defaults;
    const struct {
        const char* name;
        int width, height;
        double dark, bright;   // how far these exposures moved
        HdrTuning tuning;
    } cases[] = {
        {"full HD", 1920, 1080, 8, -5, defaults},
        {"columns not a multiple of 64", 1000, 750, 4, -5, defaults},
        {"odd sides, sharpened", 1001, 751, 4, -5, {1, 60, 220, 100, 50, 250, 200, 40, 200}},
        {"odd columns, no deghosting", 641, 480, 4, -5, {1, 255, 255, 0, 255, 0, 255, 255, 0}},
        {"odd rows, the dark exposure moved too far", 640, 481, 120, 3, defaults},
    };
    ko_qv_opencl_handler& device = *opencl_device(*context);
    for (const auto& [name, width, height, dark, bright, tuning] : cases) {
        const Burst burst = bracket(Room(width, height, 3), camera_motion(width, height, dark, 1, 0.2),
                                    camera_motion(width, height, bright, -2), sensor_noise(4), 1);
        const Result expected = composed(hdr_cpu(), tuning, burst);
        for (const int samples_at_once : {64, 1}) {
            device.samples_at_once = samples_at_once;
            const Result found = composed(hdr_opencl(context), tuning, burst);
            const auto [largest, share] = difference(found.picture, expected.picture);
            EXPECT_EQ(largest, 0) << name << ", " << samples_at_once << " at once: " << share;
            EXPECT_EQ(found.postview, expected.postview) << name << ", " << samples_at_once;
        }
    }
}

TEST_F(HdrOpencl, ADeviceThatDoesNotOpenIsTriedAgain) {
    auto* hdr = reinterpret_cast<ko_qv_hdr*>(1);
    const auto start = [&] { return ko_qv_hdr_init(&hdr, context, 640, 480, nullptr, KO_QV_TARGET_GPU); };
    {
        const ReplacedCall<decltype(clCreateContext)> fails(
            &OpenclFunctions::clCreateContext,
            [](const cl_context_properties*, cl_uint, const cl_device_id*,
               void(CL_CALLBACK*)(const char*, const void*, size_t, void*), void*,
               cl_int* code) -> cl_context { return *code = CL_OUT_OF_HOST_MEMORY, nullptr; });
        EXPECT_EQ(start(), KO_QV_ERR_GENERAL);
        EXPECT_EQ(hdr, nullptr);
    }
    EXPECT_EQ(start(), 0);
    EXPECT_EQ(ko_qv_hdr_uninit(hdr), 0);
}

// Devices are out of the sanitizers' sight.
TEST_F(HdrOpencl, NothingBeyondAFrameIsRead) {
    constexpr int width = 301, height = 203, stride = 307;
    Burst burst = bracket(Room(width, height, 3), camera_motion(width, height, 2, 1),
                          camera_motion(width, height, -2, -1), 0, 1);
    const Result expected = composed(hdr_cpu(), {}, burst);
    std::vector<std::unique_ptr<GuardedMemory>> memory;
    const auto move = [&](ko_frame& frame) {
        const int rows = height + height / 2;
        const auto& guarded = memory.emplace_back(std::make_unique<GuardedMemory>(stride * rows));
        const Plane<uint8_t> all = guarded->plane_at_end<uint8_t>({width - 1, rows}, stride, 0);
        for (int y = 0; y < rows; ++y)
            std::copy_n(static_cast<uint8_t*>(frame.data) + y * frame.stride, y < height ? width : width - 1,
                        all.row(y));
        frame.data = all.data, frame.stride = stride, frame.size = 0;
    };
    const ko_frame out = *burst.out;
    for (ko_frame& frame : burst.frames) move(frame);
    move(*burst.out);
    ko_qv_opencl_handler& device = *opencl_device(*context);
    for (const int samples_at_once : {64, 1}) {
        device.samples_at_once = samples_at_once;
        EXPECT_EQ(composed(hdr_opencl(context), {}, burst).picture, expected.picture) << samples_at_once;
    }
    *burst.out = out;   // which frees it
}
}
