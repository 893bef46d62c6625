#include <cstring>

#include "bench/support/every_level.h"
#include "tests/zel/image/copy_convert/copy_convert_cases.h"

static void memcpy_full_hd(benchmark::State& state) {   // what copies are measured against
    const Image<uint8_t> a = noise<uint8_t>({1920, 1080}), out({1920, 1080});
    for (auto _ : state) memcpy(out->data, a->data, 1920 * 1080);
    state.SetBytesProcessed(state.iterations() * 2 * 1920 * 1080);
}
BENCHMARK(memcpy_full_hd);

static void bordered(benchmark::State& state) {
    const Image<uint8_t> a = noise<uint8_t>({1920, 1080}), out({1984, 1144});
    for (auto _ : state)
        zelImgCopyReplicateBorder_8u_c1(a->data, a->stride, a->size(), out->data, out->stride, out->size(),
                                        32, 32);
    state.SetBytesProcessed(state.iterations() * 2 * 1920 * 1080);
}
BENCHMARK(bordered);

static void fill(benchmark::State& state) {
    const Image<float> out({1920, 1080});
    for (auto _ : state) zelVecSet_32f(1, out->data, 1920 * 1080);
    state.SetBytesProcessed(state.iterations() * 4 * 1920 * 1080);
}
static void pack(benchmark::State& state) {
    const Image<uint8_t> luma = noise<uint8_t>({1920, 1080}), chroma = noise<uint8_t>({1920, 540}),
                         out({3840, 1080});
    for (auto _ : state)
        zelImgYuv420ToYuv422_8u_p2c2(luma->data, luma->stride, chroma->data, chroma->stride, out->data,
                                     out->stride, luma->size());
    state.SetBytesProcessed(state.iterations() * 1920 * 1080 * 7 / 2);
}

static const bool registered =
    bench_on_every_level(copies_8u) && bench_on_every_level(from_8u_to_16u) &&
    bench_on_every_level(from_16u_to_8u) && bench_on_every_level(from_16s_to_8u) &&
    bench_on_every_level(from_16u_to_32f) && bench_on_every_level(from_32s_to_16s) &&
    bench_on_every_level(from_32f_to_16s) && bench_on_every_level(from_32s_to_64f) &&
    bench_on_every_level(from_64f_to_32s) && bench_on_every_level(from_32f_to_32s) &&
    bench_every_level("VecSet_32f", fill) && bench_every_level("Yuv420ToYuv422", pack);
