#include <gtest/gtest.h>

#include "core/opencl/kernel.h"
#include "tests/support/guarded_memory.h"

namespace {
// On a GPU, the groups of a row have up to 63 items too many.
TEST(VideoPyramid, DevicesReadNothingBeyondALevel) {
    ko_qv_context context{};
    ko_qv_opencl_handler& device = *opencl_device(context);
    const GuardedMemory memory(4096);
    memset(memory.begin(), 100, 4096);
    const Plane<const uint8_t> level = memory.plane_at_end<uint8_t>({9, 3}, 9, 0);
    for (const int samples_at_once : {64, 1}) {
        device.samples_at_once = samples_at_once;
        const DeviceImage<uint8_t> half(device, {5, 2});
        ko_qv_opencl_kernel(device, "engines/registration/video_pyramid", "level_halved")
            .run(half.size(), DeviceImage<const uint8_t>(device, level), half);
        const auto seen = half.map();
        for (int y = 0; y < seen.height; ++y)
            for (int x = 0; x < seen.width; ++x) EXPECT_EQ(seen.row(y)[x], 100) << samples_at_once;
    }
}
}
