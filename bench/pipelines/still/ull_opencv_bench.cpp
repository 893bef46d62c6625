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

// The yardstick of `ull/version_1` at 4160x3120: the luma of a smaller frame.
static void opencv_nl_means_luma(benchmark::State& state) {
    std::vector<cv::Mat> frames(3, cv::Mat(1080, 1920, CV_8UC1));
    for (cv::Mat& frame : frames) cv::randn(frame, 120, 3);
    cv::Mat out;
    for (auto _ : state) cv::fastNlMeansDenoisingMulti(frames, out, 1, 3);
}
BENCHMARK(opencv_nl_means_luma)->UseRealTime()->Unit(benchmark::kMillisecond)->Iterations(1);
