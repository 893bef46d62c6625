#include "bench/support/every_level.h"
#include "zel/resize/operations.h"

template <class Sample, class Init, class Run>
static void shrink(benchmark::State& state, const Init& init, const Run& run) {
    constexpr ZelSize from{1920, 1080}, to{1280, 720};
    const Image<Sample> src = noise<Sample>(from), dst(to);
    int spec_size, init_size, buffer_size;
    zelImgResizeGetSize_8u(from, to, zelInterLinear, 0, &spec_size, &init_size);
    std::vector<uint8_t> memory(spec_size);
    ZelResizeSpec* const spec = reinterpret_cast<ZelResizeSpec*>(memory.data());
    init(from, to, spec);
    zelImgResizeGetBufferSize(spec, to, 1, &buffer_size);
    std::vector<uint8_t> buffer(buffer_size);
    for (auto _ : state)
        run(src->data, src->stride, dst->data, dst->stride, {0, 0}, to, zelBorderReplicate, nullptr, spec,
            buffer.data());
}

static const bool registered =
    bench_every_level("ResizeLinear_8u",
                      [](benchmark::State& s) {
                          shrink<uint8_t>(s, zelImgResizeLinearInit_8u, zelImgResizeLinear_8u_c1);
                      }) &&
    bench_every_level("ResizeLinear_16u", [](benchmark::State& s) {
        shrink<uint16_t>(s, zelImgResizeLinearInit_16u, zelImgResizeLinear_16u_c1);
    });
