// Times the tables of tests/support/pixel_case.h on full-HD planes, at each processor level:
//     static const bool registered = bench_on_every_level(cases_16s);
#pragma once
#include <benchmark/benchmark.h>

#include <string>

#include "tests/support/noise.h"
#include "tests/support/pixel_case.h"

inline const char* const level_names[] = {"portable", "sse2", "ssse3", "ssse3", "sse41", "avx", "avx2"};

// Registers `body` for each level that this machine has, as "name/level".
template <class Body> bool bench_every_level(const std::string& name, const Body& body) {
    zelInit();
    for (int level = 0; level <= zelDispatchLevel; ++level) {
        if (level == zelCpuLevelSsse3Movbe) continue;
        benchmark::RegisterBenchmark((name + "/" + level_names[level]).c_str(), [=](benchmark::State& state) {
            zelDispatchLevel = ZelCpuLevel(level);
            body(state);
            zelInit();
        });
    }
    return true;
}

template <class Case> void full_hd(benchmark::State& state, const Case& c) {
    using S = typename Case::S;
    constexpr ZelSize size{1920, 1080};
    const Image<S> a = noise<S>(size, 1), b = noise<S>(size, 2);
    const Image<typename Case::D> out(size);
    for (auto _ : state) {
        if constexpr (Case::sources == 1)
            c.run({a}, out);
        else
            c.run({a, b}, out);
    }
    const int64_t bytes = Case::sources * sizeof(S) + sizeof(typename Case::D);
    state.SetBytesProcessed(state.iterations() * bytes * size.width * size.height);
}

template <class Case, size_t count> bool bench_on_every_level(const Case (&cases)[count]) {
    for (const Case& c : cases)
        bench_every_level(c.name, [&c](benchmark::State& state) { full_hd(state, c); });
    return true;
}
