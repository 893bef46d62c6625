#include "bench/support/every_level.h"
#include "zel/filter/operations.h"

// The plane lies inside the image, so that the kernel finds its surroundings.
static constexpr ZelSize region{1920, 1080}, with_border{1920 + 16, 1080 + 16};

template <class Sample, class Filter> static void inside(benchmark::State& state, const Filter& filter) {
    const Image<Sample> src = noise<Sample>(with_border), between(with_border), dst(with_border);
    for (auto _ : state) filter(src->row(8) + 8, between->row(8) + 8, dst->row(8) + 8, src->stride);
    state.SetItemsProcessed(state.iterations() * region.width * region.height);
}

static const int32_t gauss[] = {1, 4, 6, 4, 1}, sharpen[] = {-1, -2, -1, -2, 28, -2, -1, -2, -1},
                     mean_of_4[] = {1, 1, 0, 1, 1, 0, 0, 0, 0};

static const bool registered =
    bench_every_level("FilterRowAndColumn_8u 5",
                      [](benchmark::State& state) {
                          inside<uint8_t>(state, [](auto src, auto between, auto dst, int step) {
                              zelImgFilterRow_8u_c1(zel::byte_offset(src, -2 * step), step,
                                                    zel::byte_offset(between, -2 * step), step,
                                                    {region.width, region.height + 4}, gauss, 5, 2, 16);
                              zelImgFilterColumn_8u_c1(between, step, dst, step, region, gauss, 5, 2, 16);
                          });
                      }) &&
    bench_every_level("Filter2D_8u 3x3",
                      [](benchmark::State& state) {
                          inside<uint8_t>(state, [](auto src, auto, auto dst, int step) {
                              zelImgFilter2D_8u_c1(src, step, dst, step, region, sharpen, {3, 3}, {1, 1}, 16);
                          });
                      }) &&
    bench_every_level("Filter2D_16s 2x2", [](benchmark::State& state) {
        inside<int16_t>(state, [](auto src, auto, auto dst, int step) {
            zelImgFilter2D_16s_c1(src, step, dst, step, region, mean_of_4, {3, 3}, {1, 1}, 4);
        });
    });
