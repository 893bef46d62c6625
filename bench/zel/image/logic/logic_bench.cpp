#include "bench/support/every_level.h"
#include "tests/zel/image/logic/logic_cases.h"

static void smaller(benchmark::State& state) {
    const Image<uint8_t> a = noise<uint8_t>({1920, 1080}, 1), b = noise<uint8_t>({1920, 1080}, 2);
    for (auto _ : state) zelImgMinEvery_8u_c1_i(a->data, a->stride, b->data, b->stride, a->size());
    state.SetBytesProcessed(state.iterations() * 3 * 1920 * 1080);
}

static const bool registered = bench_on_every_level(constants_8u) && bench_on_every_level(constants_16u) &&
                               bench_on_every_level(pairs_8u) && bench_every_level("MinEvery_8u_i", smaller);
