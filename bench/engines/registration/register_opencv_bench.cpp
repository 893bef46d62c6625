#include <benchmark/benchmark.h>

#include <opencv2/calib3d.hpp>
#include <opencv2/features2d.hpp>

#include "scenes/picture.h"

// The yardstick of `global_motion`: the same frames.
static void opencv_orb(benchmark::State& state) {
    const ZelSize size{int(state.range(0)), int(state.range(1))};
    const Surfaces scene(1);
    std::vector<Nv12Image> frames;
    std::vector<cv::Mat> views;
    for (int i = 0; i < 3; ++i)
        frames.push_back(rendered(
            size, {camera_motion(size.width, size.height, 9 * i, -7 * i, 0.3 * i), 0.01f, uint32_t(i)},
            scene));
    for (const Nv12Image& frame : frames)
        views.emplace_back(size.height, size.width, CV_8U, frame.luma->data, frame.luma->stride);
    const auto orb = cv::ORB::create(2000);
    for (auto _ : state) {
        std::vector<cv::KeyPoint> points[3];
        cv::Mat descriptors[3];
        for (int i = 0; i < 3; ++i) orb->detectAndCompute(views[i], cv::noArray(), points[i], descriptors[i]);
        for (int i : {1, 2}) {
            std::vector<cv::DMatch> matches;
            cv::BFMatcher(cv::NORM_HAMMING, true).match(descriptors[0], descriptors[i], matches);
            std::vector<cv::Point2f> from, to;
            for (const cv::DMatch& match : matches) {
                from.push_back(points[0][match.queryIdx].pt);
                to.push_back(points[i][match.trainIdx].pt);
            }
            benchmark::DoNotOptimize(cv::findHomography(from, to, cv::RANSAC));
        }
    }
}
BENCHMARK(opencv_orb)->Args({1920, 1080})->Args({4160, 3120})->UseRealTime()->Unit(benchmark::kMillisecond);
