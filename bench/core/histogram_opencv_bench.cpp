#include <benchmark/benchmark.h>

#include <opencv2/imgproc.hpp>

// The yardstick of `histogram`, on one thread, too
static void opencv_histogram(benchmark::State& state) {
    const int threads = cv::getNumThreads(), channel = 0, bins = 256;
    const float range[] = {0, 256};
    const float* ranges = range;
    cv::Mat plane(3120, 4160, CV_8U), counts;
    cv::randu(plane, 0, 256);
    cv::setNumThreads(1);
    for (auto _ : state) cv::calcHist(&plane, 1, &channel, cv::Mat(), counts, 1, &bins, &ranges);
    cv::setNumThreads(threads);
}
BENCHMARK(opencv_histogram)->Unit(benchmark::kMillisecond);
