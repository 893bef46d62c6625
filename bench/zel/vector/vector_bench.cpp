#include "bench/support/every_level.h"
#include "tests/zel/vector/arithmetic_cases.h"

static void logarithm(benchmark::State& state) {
    std::vector<float> src(1 << 16), dst(1 << 16);
    for (int i = 0; i < 1 << 16; ++i) src[i] = 0.001f + i;
    for (auto _ : state) zelVecLn_32f(src.data(), dst.data(), 1 << 16);
    state.SetBytesProcessed(state.iterations() * 8 << 16);
}
static void sum(benchmark::State& state) {
    std::vector<float> src(4096, 1);
    float result;
    for (auto _ : state) zelVecSum_32f(src.data(), 4096, &result, zelHintAccurate);
    state.SetBytesProcessed(state.iterations() * 4 * 4096);
}

static const bool registered =
    bench_on_every_level(vector_constants) && bench_on_every_level(vector_constants_32s) &&
    bench_on_every_level(vector_pairs) && bench_every_level("VecLn_32f", logarithm) &&
    bench_every_level("VecSum_32f", sum);
