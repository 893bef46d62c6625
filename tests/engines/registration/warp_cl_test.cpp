#include "engines/registration/warp_cl.h"

#include <gtest/gtest.h>

#include "engines/registration/warp_host.h"
#include "tests/engines/registration/moved.h"
#include "zel/core/cpu.h"

namespace {
int largest_difference(Plane<const uint8_t> a, Plane<const uint8_t> b) {
    int largest = 0;
    for (int y = 0; y < a.height; ++y)
        for (int x = 0; x < a.width; ++x) largest = std::max(largest, std::abs(a.row(y)[x] - b.row(y)[x]));
    return largest;
}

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
        {"turn and tilt", {400, 300}, camera_motion(400, 300, 3, -2, 1, 1, 15)},
        {"no number", {64, 64}, {0, 0, 0, 0, 0, 0, 0, 0, 0}},
        {"the smallest frame", {4, 4}, camera_motion(4, 4, 0.3, 0.4)},
    };
    for (const auto& [name, size, homography] : cases) {
        const Nv12Image frame = moved_scene(size, identity, 0.02f), expected(size);
        const Motion motion = motion_of(homography);
        ko_qv_warp_host(frame, motion, expected);
        const struct {
            int samples_at_once;
            bool double_precision;
            int tolerance;
        } builds[] = {{64, true, 0}, {1, true, 0}, {64, false, 8}};
        for (const auto& [samples_at_once, double_precision, tolerance] : builds) {
            device.samples_at_once = samples_at_once;
            device.double_precision = double_precision;
            const DeviceNv12<uint8_t> warped(device, size);
            ko_qv_warp_cl(device).run({device, Nv12<const uint8_t>(frame)}, motion, warped);
            EXPECT_LE(largest_difference(warped.luma.map(), expected.luma), tolerance)
                << name << ", " << samples_at_once << ", " << double_precision;
            EXPECT_LE(largest_difference(warped.chroma.map(), expected.chroma), tolerance)
                << name << ", " << samples_at_once << ", " << double_precision;
        }
    }
}
}
