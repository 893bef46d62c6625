#include <benchmark/benchmark.h>

#include <opencv2/photo.hpp>

// The yardstick of `ull`: as many frames of the same size.
static void opencv_nl_means(benchmark::State& state) {
    std::vector<cv::Mat> frames(3, cv::Mat(1080, 1920, CV_8UC3));
    for (cv::Mat& frame : frames) cv::randn(frame, 120, 3);
    cv::Mat out;
    for (auto _ : state) cv::fastNlMeansDenoisingColoredMulti(frames, out, 1, 3);
}
BENCHMARK(opencv_nl_means)->UseRealTime()->Unit(benchmark::kMillisecond)->Iterations(1);
