#include "engines/registration/warp_cl.h"

#include <gtest/gtest.h>

#include <numeric>

#include "engines/registration/warp_host.h"
#include "tests/engines/registration/moved.h"
#include "tests/support/guarded_memory.h"
#include "tests/support/same_samples.h"
#include "zel/core/cpu.h"

namespace {
TEST(WarpCl, GivesTheBytesOfTheProcessor) {
    zelInit();
    ko_qv_context context{};
    ko_qv_opencl_handler& device = *opencl_device(context);
    const struct {
        const char* name;
        ZelSize size;
        Homography motion;
    } cases[] = {
        {"no motion", {401, 303}, identity},
        {"shift beyond the edges", {401, 303}, camera_motion(401, 303, 30, -20)},
        {"turn and tilt", {400, 300}, camera_motion(400, 300, 3, -2, {1, 1, 15})},
        {"no number", {64, 64}, {0, 0, 0, 0, 0, 0, 0, 0, 0}},
        {"a wide frame", {8160, 32}, camera_motion(8160, 32, 120, -1, {0.05, 1, 3000})},
        {"the smallest frame", {4, 4}, camera_motion(4, 4, 0.3, 0.4)},
    };
    for (const auto& [name, size, homography] : cases) {
        const Nv12Image frame = moved_scene(size, identity, 0.02f), expected(size);
        const Motion motion = motion_of(homography);
        ko_qv_warp_host(frame, motion, expected);
        for (const int samples_at_once : {64, 1}) {
            device.samples_at_once = samples_at_once;
            const DeviceNv12<uint8_t> warped(device, size);
            WarpCl(device).run({device, Nv12<const uint8_t>(frame)}, motion, warped);
            EXPECT_TRUE(same_samples<uint8_t>(warped.luma.map(), expected.luma))
                << name << ", " << samples_at_once;
            EXPECT_TRUE(same_samples<uint8_t>(warped.chroma.map(), expected.chroma))
                << name << ", " << samples_at_once;
        }
    }
}

// Such a frame has a single pixel of colour, without neighbours.
TEST(WarpCl, ReadsNothingBesideTheSmallestFrame) {
    ko_qv_context context{};
    ko_qv_opencl_handler& device = *opencl_device(context);
    const GuardedMemory luma(4), chroma(2);
    const auto expect_same = [&](const Nv12<uint8_t>& frame) {
        std::iota(frame.luma.data, frame.luma.data + 4, 10);
        std::iota(frame.chroma.data, frame.chroma.data + 2, 20);
        const DeviceNv12<uint8_t> warped(device, {2, 2});
        WarpCl(device).run({device, Nv12<const uint8_t>(frame)}, no_motion, warped);
        EXPECT_TRUE(same_samples<uint8_t>(warped.luma.map(), frame.luma));
        EXPECT_TRUE(same_samples<uint8_t>(warped.chroma.map(), frame.chroma));
    };
    expect_same({luma.plane_at_begin<uint8_t>({2, 2}, 2), chroma.plane_at_begin<uint8_t>({2, 1}, 2)});
    expect_same({luma.plane_at_end<uint8_t>({2, 2}, 2, 0), chroma.plane_at_end<uint8_t>({2, 1}, 2, 0)});
}
}
