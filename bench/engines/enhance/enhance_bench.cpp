#include <benchmark/benchmark.h>

#include "bench/support/threads.h"
#include "engines/enhance/guided_filter.h"
#include "engines/enhance/sce.h"
#include "scenes/picture.h"

// Full-HD planes. Argument: threads.
static void enhancement(benchmark::State& state) {
    const ThreadLimit threads(state.range(0));
    const ko_qv_sce_settings settings = sce_runtime_settings(sce_tuned({144, 255, 128}), {0, 0, 120, 4, 8});
    const Nv12Image picture = still_life({1920, 1080}, 0.01f, 1);
    for (auto _ : state) ko_qv_sce(settings, picture);
}
BENCHMARK(enhancement)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

static void guided_filter(benchmark::State& state) {
    const ThreadLimit threads(state.range(0));
    const Nv12Image picture = still_life({1920, 1080}, 0.01f, 1), out({1920, 1080});
    for (auto _ : state) ko_qv_guided_filter_tiled({.radius = 4, .epsilon = 655}, picture.luma, out.luma);
}
BENCHMARK(guided_filter)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);
