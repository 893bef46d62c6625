#include <benchmark/benchmark.h>

#include "engines/registration/block_motion.h"
#include "scenes/picture.h"
#include "tests/support/threads.h"

static void block_motion(benchmark::State& state) {
    constexpr ZelSize size{960, 540};
    const ThreadLimit threads(state.range(0));
    const Nv12Image plane = rendered(size, {}, Surfaces(1)),
                    other = rendered(size, {camera_motion(960, 540, 4, 3)}, Surfaces(1));
    const ZelSize blocks = blocks_of_plane(size);
    const std::vector<BlockVector> predictions(blocks.width * blocks.height);
    std::vector<BlockVector> found = predictions;
    for (auto _ : state) find_blocks(plane.luma, other.luma, predictions, found);
}
BENCHMARK(block_motion)->ArgName("threads")->Arg(0)->Arg(1)->UseRealTime()->Unit(benchmark::kMillisecond);
