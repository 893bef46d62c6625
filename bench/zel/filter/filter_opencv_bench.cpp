#include <benchmark/benchmark.h>

#include <opencv2/imgproc.hpp>

// The yardsticks of the filters: the same sizes and kernels on one thread.
template <class Filter> static void full_hd(benchmark::State& state, int type, const Filter& filter) {
    cv::setNumThreads(1);
    cv::Mat src(1080, 1920, type), dst;
    cv::randu(src, 0, CV_MAT_DEPTH(type) == CV_8U ? 256 : 65536);
    for (auto _ : state) filter(src, dst);
    state.SetItemsProcessed(state.iterations() * src.total());
}

static void opencv_sep_filter(benchmark::State& state) {
    const cv::Mat gauss = (cv::Mat_<float>(1, 5) << 1, 4, 6, 4, 1) / 16;
    full_hd(state, CV_8U, [&](const auto& src, auto& dst) { cv::sepFilter2D(src, dst, -1, gauss, gauss); });
}
BENCHMARK(opencv_sep_filter);

static void opencv_filter_2d(benchmark::State& state) {
    const cv::Mat sharpen = (cv::Mat_<float>(3, 3) << -1, -2, -1, -2, 28, -2, -1, -2, -1) / 16;
    full_hd(state, CV_8U, [&](const auto& src, auto& dst) { cv::filter2D(src, dst, -1, sharpen); });
}
BENCHMARK(opencv_filter_2d);

static void opencv_box_filter(benchmark::State& state) {
    const int side = static_cast<int>(state.range(1));
    full_hd(state, static_cast<int>(state.range(0)), [&](const auto& src, auto& dst) {
        cv::boxFilter(src, dst, -1, {side, side}, {-1, -1}, true, cv::BORDER_REPLICATE);
    });
}
BENCHMARK(opencv_box_filter)->ArgsProduct({{CV_8U, CV_16U, CV_16S}, {3, 5, 11}});

static void opencv_erode(benchmark::State& state) {
    const int side = static_cast<int>(state.range(1));
    const cv::Mat mask = cv::Mat::ones(side, side, CV_8U);
    full_hd(state, static_cast<int>(state.range(0)),
            [&](const auto& src, auto& dst) { cv::erode(src, dst, mask); });
}
BENCHMARK(opencv_erode)->ArgsProduct({{CV_8U, CV_16U}, {5, 9}});
