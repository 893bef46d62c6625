#include <benchmark/benchmark.h>

#include <opencv2/photo.hpp>

#include "bench/support/keep_pages.h"
#include "scenes/room.h"

// The yardstick of `hdr`: the same exposures, aligned and fused.
static void opencv_exposure_fusion(benchmark::State& state) {
    keep_pages();
    const int width = state.range(0), height = state.range(1);
    const Burst burst = bracket(Room(width, height, 1), camera_motion(width, height, 8, 3, 0.2),
                                camera_motion(width, height, -5, 7, -0.1), 0, 1);
    std::vector<cv::Mat> frames, aligned;
    for (const ko_frame& frame : burst.frames) {
        const cv::Mat nv12(height * 3 / 2, width, CV_8UC1, frame.data, frame.stride);
        frames.emplace_back();
        cv::cvtColor(nv12, frames.back(), cv::COLOR_YUV2BGR_NV12);
    }
    for (auto _ : state) {
        cv::createAlignMTB()->process(frames, aligned);
        cv::Mat out;
        cv::createMergeMertens()->process(aligned, out);
        benchmark::DoNotOptimize(out.data);
    }
}
BENCHMARK(opencv_exposure_fusion)
    ->Args({1920, 1080})
    ->Args({4160, 3120})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
