#include <gtest/gtest.h>

#include "core/opencl/kernel.h"
#include "tests/support/guarded_memory.h"

namespace {
struct Opencl : testing::Test {
    ko_qv_context context{};
    ko_qv_opencl_handler& device = *opencl_device(context);
};

// Host memory at every even address, up to an unreadable page
TEST_F(Opencl, KernelsWorkOnHostMemory) {
    GuardedMemory from(4096), to(4096);
    for (const int samples_at_once : {64, 1}) {
        device.samples_at_once = samples_at_once;
        ko_qv_opencl_kernel halve(device, "tests/core/opencl/opencl_test", "halve");
        for (int width = 1; width <= 130; ++width) {
            const ZelSize size{width, 2};
            const int stride = 2 * width + 6, distance = width % 64 * 2;
            const auto source = from.plane_at_end<uint16_t>(size, stride, 0);
            const auto result = to.plane_at_end<uint16_t>(size, stride, distance);
            for (uint16_t* sample = source.data; sample < static_cast<void*>(from.end()); ++sample)
                *sample = 2 * width;
            memset(to.begin(), 0xAB, 4096);
            {
                const DeviceImage<uint16_t> written(device, result);
                halve.run(size, DeviceImage<const uint16_t>(device, source), written);
                written.map();
            }
            auto* expected = reinterpret_cast<uint16_t*>(to.begin());
            for (; expected < result.data; ++expected) ASSERT_EQ(*expected, 0xABAB) << width;
            for (int y = 0; y < 2; ++y)
                for (int x = 0; x < stride / 2; ++x) {
                    const uint16_t* const at = result.row(y) + x;
                    if (at >= static_cast<void*>(to.end())) break;
                    ASSERT_EQ(*at, x < width ? width : 0xABAB) << width << " at " << x << ", " << y;
                }
        }
    }
}
}
