#include <benchmark/benchmark.h>

#include <opencv2/ximgproc.hpp>

#include "scenes/picture.h"

// The yardstick of `enhancement` (radius 5) and `guided_filter` (4). Arguments: threads, radius.
static void opencv_guided_filter(benchmark::State& state) {
    cv::setNumThreads(state.range(0));
    const Nv12Image picture = still_life({1920, 1080}, 0.01f, 1);
    const cv::Mat plane(1080, 1920, CV_8UC1, picture.luma->data, picture.luma->stride);
    cv::Mat out;
    for (auto _ : state) cv::ximgproc::guidedFilter(plane, plane, out, state.range(1), 655);
    cv::setNumThreads(-1);
}
BENCHMARK(opencv_guided_filter)->ArgsProduct({{1, 8}, {4, 5}})->UseRealTime()->Unit(benchmark::kMillisecond);
