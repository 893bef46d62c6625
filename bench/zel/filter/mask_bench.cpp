#include "bench/support/every_level.h"
#include "zel/filter/operations.h"

template <class Sample, class Filter>
static void box(benchmark::State& state, const Filter& filter, int side) {
    constexpr ZelSize size{1920, 1080};
    const Image<Sample> src = noise<Sample>(size), dst(size);
    int bytes;
    zelImgFilterBoxBorderGetBufferSize(size, {side, side}, 1, 1, &bytes);
    std::vector<uint8_t> buffer(bytes);
    for (auto _ : state)
        filter(src->data, src->stride, dst->data, dst->stride, size, {side, side}, zelBorderReplicate,
               nullptr, buffer.data());
    state.SetItemsProcessed(state.iterations() * size.width * size.height);
}

template <class Sample, class Filter>
static void minimum(benchmark::State& state, const Filter& filter, int side) {
    constexpr ZelSize size{1920, 1080};
    const Image<Sample> src = noise<Sample>({size.width + side, size.height + side}), dst(size);
    for (auto _ : state) filter(src->data, src->stride, dst->data, dst->stride, size, {side, side}, {0, 0});
    state.SetItemsProcessed(state.iterations() * size.width * size.height);
}

static const bool registered = [] {
    for (int side : {3, 5, 11}) {
        const std::string name = std::to_string(side);
        bench_every_level("FilterBox_8u " + name, [=](benchmark::State& state) {
            box<uint8_t>(state, zelImgFilterBoxBorder_8u_c1, side);
        });
        bench_every_level("FilterBox_16u " + name, [=](benchmark::State& state) {
            box<uint16_t>(state, zelImgFilterBoxBorder_16u_c1, side);
        });
        bench_every_level("FilterBox_16s " + name, [=](benchmark::State& state) {
            box<int16_t>(state, zelImgFilterBoxBorder_16s_c1, side);
        });
    }
    for (int side : {5, 9}) {
        const std::string name = std::to_string(side);
        bench_every_level("FilterMin_8u " + name, [=](benchmark::State& state) {
            minimum<uint8_t>(state, zelImgFilterMin_8u_c1, side);
        });
        bench_every_level("FilterMin_16u " + name, [=](benchmark::State& state) {
            minimum<uint16_t>(state, zelImgFilterMin_16u_c1, side);
        });
    }
    return true;
}();
