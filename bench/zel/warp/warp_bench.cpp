#include "bench/support/every_level.h"
#include "zel/warp/operations.h"

// A full-HD plane in tiles of 512x512, as the camera warps it. Tiles at its edges lead out of the source.
static void tiles(benchmark::State& state, bool affine, bool by_quadrangles) {
    constexpr ZelSize size{1920, 1080};
    constexpr ZelRect all{0, 0, size.width, size.height};
    const Image<uint8_t> src = noise<uint8_t>(size), dst(size);
    const double bend = affine ? 0 : 1e-7;
    const double c[3][3] = {{0.9995, 0.01, 3.3}, {-0.01, 0.9995, -2.1}, {bend, -bend, 1}};
    const auto warp = affine ? zelImgWarpAffine_8u_c1 : zelImgWarpPerspective_8u_c1;
    const auto warp_quad = affine ? zelImgWarpAffineQuad_8u_c1 : zelImgWarpPerspectiveQuad_8u_c1;
    for (auto _ : state)
        for (int y = 0; y < size.height; y += 512)
            for (int x = 0; x < size.width; x += 512) {
                const ZelRect tile{x, y, std::min(512, size.width - x), std::min(512, size.height - y)};
                if (by_quadrangles) {
                    double from[4][2], to[4][2];
                    constexpr double none[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
                    zelImgGetPerspectiveQuad(tile, from, c);
                    zelImgGetPerspectiveQuad(tile, to, none);
                    warp_quad(src->data, size, src->stride, all, from, dst->data, dst->stride, tile, to,
                              zelInterLinear);
                } else {
                    warp(src->data, size, src->stride, all, dst->data, dst->stride, tile, c, zelInterLinear);
                }
            }
    state.SetItemsProcessed(state.iterations() * size.width * size.height);
}

static bool bench(const char* name, bool affine, bool by_quadrangles) {
    return bench_every_level(name, [=](benchmark::State& state) { tiles(state, affine, by_quadrangles); });
}
static const bool registered = bench("WarpPerspective", false, false) && bench("WarpAffine", true, false) &&
                               bench("WarpPerspectiveQuad", false, true) &&
                               bench("WarpAffineQuad", true, true);
