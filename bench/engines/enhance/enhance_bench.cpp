#include <benchmark/benchmark.h>

#include "engines/enhance/denoise_chroma.h"
#include "engines/enhance/denoise_luma.h"
#include "engines/enhance/guided_filter.h"
#include "engines/enhance/sce.h"
#include "engines/merge/blend.h"
#include "scenes/picture.h"
#include "tests/support/threads.h"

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

// As version 1 of low light smooths luma
static void fixed_guided_filter(benchmark::State& state) {
    const ThreadLimit threads(state.range(0));
    const Nv12Image picture = still_life({1920, 1080}, 0.01f, 1), out({1920, 1080});
    const auto epsilons = grid_of<uint16_t>({240, 135}, 1, [](int, int) { return 5 * epsilon_one; });
    for (auto _ : state) smooth_by_epsilons(epsilons, 8, picture.luma, out.luma);
}
BENCHMARK(fixed_guided_filter)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

// Low light's own steps, on three frames
static void low_light(benchmark::State& state, int step) {
    const ThreadLimit threads(state.range(0));
    const ZelSize size{1920, 1080};
    const SensorNoise noise{26 * 1.52588e-5f, -33 * 3.05176e-5f, 32};
    const Nv12Image frames[] = {still_life(size, 0.01f, 1), still_life(size, 0.01f, 2),
                                still_life(size, 0.01f, 3)},
                    out(size);
    const std::vector<AlignedFrame> burst{{frames[0], false}, {frames[1], true}, {frames[2], true}};
    const Image<float> variance(blocks_of(size));
    blend(burst, BlendSettings(128, noise), out, variance);
    for (auto _ : state) {
        if (step == 0) blend(burst, BlendSettings(128, noise), out, variance);
        if (step == 1) denoise_luma(burst[0].luma, variance, DenoiseLumaSettings(144), out.luma);
        if (step == 2) denoise_chroma(burst[0], variance, DenoiseChromaSettings(255, 128, noise), out.chroma);
    }
}
BENCHMARK_CAPTURE(low_light, blend, 0)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(low_light, denoise_luma, 1)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(low_light, denoise_chroma, 2)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);
