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

static void twist(benchmark::State& state) {
    const Image<int16_t> a = noise<int16_t>({1920, 1080}, 1), b = noise<int16_t>({1920, 1080}, 2),
                         c = noise<int16_t>({1920, 1080}, 3), x({1920, 1080}), y({1920, 1080}),
                         z({1920, 1080});
    const int16_t* const src[] = {a->data, b->data, c->data};
    int16_t* const dst[] = {x->data, y->data, z->data};
    const float weights[] = {0.299f, 0.587f, 0.114f, 0,         -0.16874f, -0.33126f,
                             0.5f,   0,      0.5f,   -0.41869f, -0.08131f, 0};
    for (auto _ : state) zelImgColorTwist_16s_p3(src, a->stride, dst, x->stride, a->size(), weights);
    state.SetBytesProcessed(state.iterations() * 12 * 1920 * 1080);
}
static void yuv_to_rgb(benchmark::State& state) {
    const Image<uint8_t> luma = noise<uint8_t>({1920, 1080}), chroma = noise<uint8_t>({960, 540}),
                         r({1920, 1080}), g({1920, 1080}), b({1920, 1080});
    const uint8_t* const src[] = {luma->data, chroma->data, chroma->data};
    uint8_t* const dst[] = {r->data, g->data, b->data};
    const int steps[] = {luma->stride, chroma->stride, chroma->stride};
    for (auto _ : state) zelImgYuv420ToRgb_8u_p3(src, steps, dst, r->stride, luma->size());
    state.SetBytesProcessed(state.iterations() * 1920 * 1080 * 9 / 2);
}

static const int levels[] = {0, 300, 70000}, values[] = {7, 8, 9};
static const OneSourceCase<uint8_t> tables_8u[] = {
    {"Lut_8u", with(zelImgLut_8u_c1, +values, +levels, 3), same<uint8_t>}};
static const OneSourceCase<uint16_t> tables_16u[] = {
    {"Lut_16u", with(zelImgLut_16u_c1, +values, +levels, 3), same<uint16_t>}};

static const bool registered =
    bench_on_every_level(copies_8u) && bench_on_every_level(from_8u_to_16u) &&
    bench_on_every_level(from_16u_to_8u) && bench_on_every_level(from_16s_to_8u) &&
    bench_on_every_level(from_16u_to_32f) && bench_on_every_level(from_32s_to_16s) &&
    bench_on_every_level(from_32f_to_16s) && bench_on_every_level(from_32s_to_64f) &&
    bench_on_every_level(from_64f_to_32s) && bench_on_every_level(from_32f_to_32s) &&
    bench_every_level("VecSet_32f", fill) && bench_every_level("Yuv420ToYuv422", pack) &&
    bench_every_level("ColorTwist_16s", twist) && bench_every_level("Yuv420ToRgb", yuv_to_rgb) &&
    bench_on_every_level(tables_8u) && bench_on_every_level(tables_16u);
