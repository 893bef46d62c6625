#include <benchmark/benchmark.h>

#include "scenes/room.h"
#include "scenes/soft_ipu.h"
#include "tests/support/threads.h"

// Three hand-held exposures become one. 0 threads stand for all.
static void hdr(benchmark::State& state, int target) {
    const int width = state.range(0), height = state.range(1);
    const ThreadLimit threads(state.range(2));
    const Burst burst = bracket(Room(width, height, 1), camera_motion(width, height, 8, 3, 0.2),
                                camera_motion(width, height, -5, 7, -0.1), 0, 1);
    SoftIpu unit;
    ko_qv_env env{};
    ko_qv_context* context;
    ko_qv_init(&context, unit.functions(), &env, unit.memory());
    ko_qv_hdr* pipeline;
    ko_qv_hdr_init(&pipeline, context, width, height, nullptr, target);
    const ko_qv_hdr_runtime_config config{};
    for (auto _ : state)
        if (ko_qv_hdr_compose(pipeline, burst.out, burst.out_postview, burst.frames.data(),
                              burst.postviews.data(), 3, &config))
            state.SkipWithError("no picture");
    state.counters["per_pixel"] =
        benchmark::Counter(double(state.iterations()) * width * height,
                           benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
    ko_qv_hdr_uninit(pipeline);
    ko_qv_uninit(context);
}
static void sizes(benchmark::internal::Benchmark* b) {
    b->ArgNames({"width", "height", "threads"})->UseRealTime()->Unit(benchmark::kMillisecond);
    for (const int threads : {0, 1}) b->Args({1920, 1080, threads})->Args({4160, 3120, threads});
}
BENCHMARK_CAPTURE(hdr, cpu, KO_QV_TARGET_CPU)->Apply(sizes);
BENCHMARK_CAPTURE(hdr, gpu, KO_QV_TARGET_GPU)->Apply(sizes);
BENCHMARK_CAPTURE(hdr, ipu, KO_QV_TARGET_IPU)->Apply(sizes);
BENCHMARK_CAPTURE(hdr, reference, KO_QV_TARGET_REFERENCE)->Apply(sizes);
