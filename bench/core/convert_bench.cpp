#include "core/convert.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "core/image.h"
#include "core/scale.h"

static constexpr ZelSize photo{4160, 3120}, postview{1040, 780};

static int64_t bytes_of(const Picture& picture) {
    int64_t bytes = 0;
    for (const Plane<uint8_t>& plane : picture->planes) bytes += int64_t{plane.width} * plane.height;
    return bytes;
}

// The yardstick of each conversion: a memcpy of its source's bytes
static void copy_bytes(benchmark::State& state, Layout from) {
    const std::vector<uint8_t> src(bytes_of(Picture(from, photo)), 1);
    std::vector<uint8_t> dst(src.size());
    for (auto _ : state) {
        memcpy(dst.data(), src.data(), src.size());
        benchmark::ClobberMemory();
    }
}
static void convert(benchmark::State& state, Layout from, Layout to) {
    const Picture src(from, photo), dst(to, photo);
    for (const Picture* picture : {&src, &dst})
        for (const Plane<uint8_t>& plane : (*picture)->planes)
            for (int y = 0; y < plane.height; ++y) memset(plane.row(y), y, plane.width);
    for (auto _ : state) convert(src, dst);
}
static void scale_down(benchmark::State& state, ZelInterpolation interpolation, ZelSize to) {
    const Picture src(Layout::nv12, photo), dst(Layout::nv12, to);
    for (const Plane<uint8_t>& plane : src->planes)
        for (int y = 0; y < plane.height; ++y) memset(plane.row(y), y, plane.width);
    for (auto _ : state) scale(src, dst, interpolation);
}

BENCHMARK_CAPTURE(copy_bytes, nv12, Layout::nv12)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(convert, nv12_to_planar, Layout::nv12, Layout::yuv420)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(convert, planar_to_nv12, Layout::yuv420, Layout::nv12)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(copy_bytes, packed_422, Layout::yuv422)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(convert, packed_422_to_nv12, Layout::yuv422, Layout::nv12)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(scale_down, nearest, zelInterNearest, postview)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(scale_down, linear, zelInterLinear, postview)->Unit(benchmark::kMillisecond);
// Hardly two pixels cover their part of the source alike.
BENCHMARK_CAPTURE(scale_down, average, zelInterSuper, {4159, 3119})->Unit(benchmark::kMillisecond);
