#include <benchmark/benchmark.h>

#include "scenes/burst.h"
#include "scenes/scene.h"
#include "tests/support/threads.h"

// Noisy frames become one. 0 threads stand for all.
static void ull(benchmark::State& state, int target, int frames) {
    const int width = state.range(0), height = state.range(1);
    const ThreadLimit threads(state.range(2));
    const StillLife scene(width, height, 1);
    Burst burst(width, height, frames);
    for (int i = 0; i < frames; ++i)
        render([&](double x, double y) { return scene(x, y, 300); },
               {identity, sensor_noise(32), uint32_t(i)}, burst.frames[i]);
    ko_qv_env env{};
    ko_qv_context* context;
    ko_qv_init(&context, nullptr, &env, nullptr);
    ko_qv_ull* pipeline;
    ko_qv_ull_init(&pipeline, context, width, height, nullptr, target);
    ko_qv_ull_runtime_config config{};
    config.gain_factor_1 = 32;
    config.gain_factor_2 = 1;
    for (auto _ : state)
        if (ko_qv_ull_compose(pipeline, burst.out, burst.out_postview, burst.frames.data(),
                              burst.postviews.data(), frames, &config))
            state.SkipWithError("no picture");
    state.counters["per_pixel"] =
        benchmark::Counter(double(state.iterations()) * width * height,
                           benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
    ko_qv_ull_uninit(pipeline);
    ko_qv_uninit(context);
}
static void sizes(benchmark::internal::Benchmark* benchmark) {
    benchmark->ArgNames({"width", "height", "threads"})
        ->Args({1920, 1080, 0})
        ->Args({1920, 1080, 1})
        ->Args({4160, 3120, 0})
        ->UseRealTime()
        ->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(ull, version_1, KO_QV_TARGET_CPU, 4)->Apply(sizes);
BENCHMARK_CAPTURE(ull, version_2, KO_QV_TARGET_REFERENCE_V2, 3)->Apply(sizes);
