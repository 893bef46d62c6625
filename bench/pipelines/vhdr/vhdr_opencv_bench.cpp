#include <benchmark/benchmark.h>

#include <opencv2/photo.hpp>

#include "bench/support/keep_pages.h"
#include "scenes/video.h"

// The yardstick of `vhdr`: the same exposures with 8 bits, aligned and fused.
static void opencv_video_fusion(benchmark::State& state) {
    keep_pages();
    constexpr int width = 1920, height = 1080;
    const Room room(width, height, 1);
    const Burst burst(width, height, 2);
    render([&](double x, double y) { return srgb(room.light(x, y, frame_of_short_exposure(width)), -2); },
           {camera_motion(width, height, 8, 3)}, burst.frames[0]);
    render([&](double x, double y) { return srgb(room.light(x, y, 1)); }, {}, burst.frames[1]);
    std::vector<cv::Mat> frames(2), aligned;
    for (int i = 0; i < 2; ++i)
        cv::cvtColor(cv::Mat(height * 3 / 2, width, CV_8UC1, burst.frames[i].data, burst.frames[i].stride),
                     frames[i], cv::COLOR_YUV2BGR_NV12);
    for (auto _ : state) {
        cv::createAlignMTB()->process(frames, aligned);
        cv::Mat out;
        cv::createMergeMertens()->process(aligned, out);
        benchmark::DoNotOptimize(out.data);
    }
}
BENCHMARK(opencv_video_fusion)->UseRealTime()->Unit(benchmark::kMillisecond);
