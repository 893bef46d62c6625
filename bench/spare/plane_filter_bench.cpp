#include "spare/plane_filter.h"

#include <benchmark/benchmark.h>

#include "tests/support/noise.h"
#include "tests/support/threads.h"

static void blend_planes(benchmark::State& state) {
    constexpr ZelSize photo{4160, 3120};
    const Image<uint8_t> a = noise<uint8_t>(photo, 1), b = noise<uint8_t>(photo, 2),
                         weight = noise<uint8_t>(photo, 3);
    const ThreadLimit one_thread(1);
    for (auto _ : state) ko_qv_parallel_plane_loop<8>(a, b, weight, b);
}
BENCHMARK(blend_planes)->Unit(benchmark::kMillisecond);
