#include <benchmark/benchmark.h>

#include "scenes/video.h"
#include "tests/support/threads.h"

// A pair of a hand-held video becomes one frame. 0 threads stand for all.
static void vhdr(benchmark::State& state, int target) {
    constexpr int width = 1920, height = 1080;
    const ThreadLimit threads(state.range(0));
    VideoPair pair = room_pair(Room(width, height, 1), 4, camera_motion(width, height, 8, 3), 1);
    const ko_vhdr_config config = srgb_video(4);
    ko_qv_env env{};
    ko_qv_context* context;
    ko_qv_init(&context, nullptr, &env, nullptr);
    ko_qv_vhdr* pipeline;
    ko_qv_vhdr_v2_init(&pipeline, context, width, height, nullptr, target);
    for (auto _ : state)
        if (ko_qv_vhdr_v2_compose(pipeline, &pair.out, pair.frames, &config))
            state.SkipWithError("no picture");
    ko_qv_vhdr_v2_uninit(pipeline);
    ko_qv_uninit(context);
}
BENCHMARK_CAPTURE(vhdr, host, KO_QV_TARGET_REFERENCE_V2)
    ->ArgName("threads")
    ->Arg(0)
    ->Arg(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(vhdr, opencl, KO_QV_TARGET_GPU_V2)
    ->ArgName("threads")
    ->Arg(0)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
