#include <cstring>

#include "bench/support/every_level.h"
#include "tests/zel/copy_cases.h"

static void memcpy_full_hd(benchmark::State& state) {   // what copies are measured against
    const Image<uint8_t> a = noise<uint8_t>({1920, 1080}), out({1920, 1080});
    for (auto _ : state) memcpy(out->data, a->data, 1920 * 1080);
    state.SetBytesProcessed(state.iterations() * 2 * 1920 * 1080);
}
BENCHMARK(memcpy_full_hd);

static void fill(benchmark::State& state) {
    const Image<float> out({1920, 1080});
    for (auto _ : state) zelVecSet_32f(1, out->data, 1920 * 1080);
    state.SetBytesProcessed(state.iterations() * 4 * 1920 * 1080);
}

static const bool registered = bench_on_every_level(copy_cases) && bench_every_level("VecSet_32f", fill);
