#include "bench/support/every_level.h"
#include "tests/zel/image/threshold_stats/threshold_stats_cases.h"

static const bool registered = bench_on_every_level(thresholds_16u) && bench_on_every_level(thresholds_16s) &&
                               bench_on_every_level(thresholds_32f) && bench_on_every_level(comparisons);

// Smooth pictures are the harder ones: neighbours use the same counter.
template <class Sample, class Operation> static void count_full_hd(benchmark::State& state,
                                                                   const Operation& histogram,
                                                                   ZelDataType type, bool smooth) {
    constexpr ZelSize size{1920, 1080};
    const Image<Sample> image = smooth ? Image<Sample>(size) : noise<Sample>(size);
    const float lower = 0, upper = 1 << 8 * sizeof(Sample);
    const int levels = 257;
    int spec_size, buffer_size, bins[256];
    zelImgHistogramGetSize(type, size, &levels, 1, 1, &spec_size, &buffer_size);
    std::vector<uint8_t> memory(spec_size), buffer(buffer_size);
    ZelHistogramSpec* const spec = reinterpret_cast<ZelHistogramSpec*>(memory.data());
    zelImgHistogramUniformInit(type, &lower, &upper, &levels, 1, spec);
    for (auto _ : state) histogram(image->data, image->stride, size, bins, spec, buffer.data());
}
template <class Sample, class Operation>
static bool bench_histogram(const std::string& name, const Operation& histogram, ZelDataType type) {
    for (bool smooth : {false, true})
        benchmark::RegisterBenchmark(
            (name + (smooth ? " smooth" : " noisy")).c_str(),
            [=](benchmark::State& state) { count_full_hd<Sample>(state, histogram, type, smooth); });
    return true;
}
static const bool histograms =
    bench_histogram<uint8_t>("Histogram_8u", zelImgHistogram_8u_c1, zelDataType8u) &&
    bench_histogram<uint16_t>("Histogram_16u", zelImgHistogram_16u_c1, zelDataType16u);
