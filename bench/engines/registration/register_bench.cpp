#include <benchmark/benchmark.h>

#include "engines/registration/register.h"
#include "scenes/picture.h"

// Two frames of a burst against the third.
static void global_motion(benchmark::State& state) {
    const ZelSize size{int(state.range(0)), int(state.range(1))};
    const Surfaces scene(1);
    std::vector<Nv12Image> frames;
    for (int i = 0; i < 3; ++i)
        frames.push_back(rendered(
            size, {camera_motion(size.width, size.height, 9 * i, -7 * i, 0.3 * i), 0.01f, uint32_t(i)},
            scene));
    for (auto _ : state) {
        const Pyramid reference = reference_pyramid(frames[0].luma);
        for (int i : {1, 2}) benchmark::DoNotOptimize(ko_qv_global_me(reference, frames[i].luma));
    }
}
BENCHMARK(global_motion)
    ->Args({1920, 1080})
    ->Args({4160, 3120})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
