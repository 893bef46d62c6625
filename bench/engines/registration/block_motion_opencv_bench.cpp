#include <benchmark/benchmark.h>

#include <opencv2/video/tracking.hpp>

#include "scenes/picture.h"

// The yardstick of `block_motion`: the same planes.
static void opencv_optical_flow(benchmark::State& state) {
    const Nv12Image plane = rendered({960, 540}, {}, Surfaces(1)),
                    other = rendered({960, 540}, {camera_motion(960, 540, 4, 3)}, Surfaces(1));
    const auto view = [](const Nv12Image& image) {
        return cv::Mat(image.luma->height, image.luma->width, CV_8U, image.luma->data, image.luma->stride);
    };
    const auto search = cv::DISOpticalFlow::create(cv::DISOpticalFlow::PRESET_FAST);
    cv::Mat flow;
    for (auto _ : state) search->calc(view(plane), view(other), flow);
}
BENCHMARK(opencv_optical_flow)->UseRealTime()->Unit(benchmark::kMillisecond);
