#include "bench/support/every_level.h"
#include "zel/resize/operations.h"

// `init` sets a specification up, `run` resizes one tile.
template <class Sample, class Init, class Run> static void resize(benchmark::State& state, int interpolation,
                                                                  ZelSize from, ZelSize to, const Init& init,
                                                                  const Run& run) {
    const Image<Sample> src = noise<Sample>(from), dst(to);
    int spec_size, init_size, buffer_size;
    zelImgResizeGetSize_8u(from, to, interpolation, 0, &spec_size, &init_size);
    std::vector<uint8_t> memory(spec_size), init_buffer(init_size);
    ZelResizeSpec* const spec = reinterpret_cast<ZelResizeSpec*>(memory.data());
    init(from, to, spec, init_buffer.data());
    zelImgResizeGetBufferSize(spec, to, 1, &buffer_size);
    std::vector<uint8_t> buffer(buffer_size);
    for (auto _ : state)
        run(src->data, src->stride, dst->data, dst->stride, ZelPoint{0, 0}, to, spec, buffer.data());
}

template <class Sample> static auto bordered(ResizeTileWithBorder<Sample>* run) {
    return [run](const Sample* src, int src_step, Sample* dst, int dst_step, ZelPoint offset, ZelSize tile,
                 const ZelResizeSpec* spec, uint8_t* buffer) {
        run(src, src_step, dst, dst_step, offset, tile, zelBorderReplicate, nullptr, spec, buffer);
    };
}
static auto plain(ZelResizeInit* init) {
    return [init](ZelSize src, ZelSize dst, ZelResizeSpec* spec, uint8_t*) { init(src, dst, spec); };
}
static void cubic(ZelSize src, ZelSize dst, ZelResizeSpec* spec, uint8_t* buffer) {
    zelImgResizeCubicInit_8u(src, dst, 0, 0.5f, spec, buffer);
}
static void lanczos(ZelSize src, ZelSize dst, ZelResizeSpec* spec, uint8_t* buffer) {
    zelImgResizeLanczosInit_8u(src, dst, 3, spec, buffer);
}

template <class Sample, class Init, class Run> static bool add(const char* name, int interpolation,
                                                               ZelSize from, ZelSize to, const Init& init,
                                                               const Run& run) {
    return bench_every_level(
        name, [=](benchmark::State& state) { resize<Sample>(state, interpolation, from, to, init, run); });
}

constexpr ZelSize video{1920, 1080}, small_video{1280, 720}, camera{4152, 3120};
static const bool registered =
    add<uint8_t>("ResizeLinear_8u", zelInterLinear, video, small_video, plain(zelImgResizeLinearInit_8u),
                 bordered(zelImgResizeLinear_8u_c1)) &&
    add<uint16_t>("ResizeLinear_16u", zelInterLinear, video, small_video, plain(zelImgResizeLinearInit_16u),
                  bordered(zelImgResizeLinear_16u_c1)) &&
    add<uint8_t>("ResizeCubic_8u", zelInterCubicBC, video, small_video, cubic,
                 bordered(zelImgResizeCubic_8u_c1)) &&
    add<uint8_t>("ResizeLanczos_8u", zelInterLanczos, video, small_video, lanczos,
                 bordered(zelImgResizeLanczos_8u_c1)) &&
    add<uint8_t>("ResizeSuper2to1_8u", zelInterSuper, camera, {camera.width / 2, camera.height / 2},
                 plain(zelImgResizeSuperInit_8u), zelImgResizeSuper_8u_c1) &&
    add<uint8_t>("ResizeSuper3to2_8u", zelInterSuper, camera, {camera.width / 3 * 2, camera.height / 3 * 2},
                 plain(zelImgResizeSuperInit_8u), zelImgResizeSuper_8u_c1);
