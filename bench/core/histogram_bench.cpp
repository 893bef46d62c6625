#include "core/histogram.h"

#include <benchmark/benchmark.h>

#include "tests/support/noise.h"

static void histogram(benchmark::State& state) {
    const Image<uint8_t> plane = noise<uint8_t>({4160, 3120});
    for (auto _ : state) benchmark::DoNotOptimize(ko_qv_compute_histogram(plane));
}
BENCHMARK(histogram)->Unit(benchmark::kMillisecond);
