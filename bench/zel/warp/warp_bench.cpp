#include "bench/support/every_level.h"
#include "zel/warp/operations.h"

// A full-HD plane in tiles of 512x512, as the camera warps it.
static void tiles(benchmark::State& state, bool affine) {
    constexpr ZelSize size{1920, 1080};
    const Image<uint8_t> src = noise<uint8_t>(size), dst(size);
    const double c[3][3] = {
        {0.9995, 0.01, 3.3}, {-0.01, 0.9995, -2.1}, {affine ? 0 : 1e-7, affine ? 0 : -1e-7, 1}};
    const auto warp = affine ? zelImgWarpAffine_8u_c1 : zelImgWarpPerspective_8u_c1;
    for (auto _ : state)
        for (int y = 0; y < size.height; y += 512)
            for (int x = 0; x < size.width; x += 512)
                warp(src->data, size, src->stride, {0, 0, size.width, size.height}, dst->data, dst->stride,
                     {x, y, std::min(512, size.width - x), std::min(512, size.height - y)}, c,
                     zelInterLinear);
    state.SetItemsProcessed(state.iterations() * size.width * size.height);
}

static const bool registered =
    bench_every_level("WarpPerspective", [](benchmark::State& s) { tiles(s, false); }) &&
    bench_every_level("WarpAffine", [](benchmark::State& s) { tiles(s, true); });
