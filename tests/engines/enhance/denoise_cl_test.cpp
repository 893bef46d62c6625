#include <gtest/gtest.h>

#include <chrono>

#include "core/convert.h"
#include "engines/enhance/denoise_luma_cl.h"
#include "scenes/picture.h"

namespace {
double cpu_ms() { timespec t; clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &t); return t.tv_sec * 1e3 + t.tv_nsec / 1e6; }
TEST(DenoiseCl, Luma) {
    ko_qv_context context{};
    ko_qv_opencl_handler& device = *opencl_device(context);
    for (const ZelSize size : {ZelSize{1920, 1080}, ZelSize{301, 17}, ZelSize{9, 5}, ZelSize{2, 2}})
        for (const int at_once : {64, 1}) {
            device.samples_at_once = at_once;
            const Nv12Image picture = still_life(size, 0.01f, 3);
            const Image<float> variance =
                picture_of<float>({(size.width + 7) / 8, (size.height + 7) / 8},
                                  [](int x, int y) { return 1e-5f * (1 + x % 5 + y % 3); });
            const DenoiseLumaSettings settings(144);
            const Image<uint8_t> expected(size), found(size);
            denoise_luma(picture.luma, variance, settings, expected);
            DenoiseLumaCl filter(device);
            const DeviceImage<uint8_t> src(device, Plane<uint8_t>(picture.luma)),
                out(device, Plane<uint8_t>(found));
            const DeviceImage<float> noise(device, Plane<float>(variance));
            for (int i = 0; i < 4; ++i) {
                const auto start = cpu_ms();
                filter.run(src, noise, settings, out);
                out.map();
                printf("%d %d %.2f ms\n", size.width, at_once,
                       cpu_ms() - start);
            }
            EXPECT_TRUE(found == expected) << size.width;
        }
}
}
