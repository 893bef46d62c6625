#include "tests/support/every_level.h"

#include <cpuid.h>

INSTANTIATE_TEST_SUITE_P(Level, EveryLevel,
                         testing::Values(zelCpuLevelPortable, zelCpuLevelSse2, zelCpuLevelSsse3,
                                         zelCpuLevelSsse3Movbe, zelCpuLevelSse41, zelCpuLevelAvx,
                                         zelCpuLevelAvx2));

bool upper_halves_are_clean() {
#if !defined __OPTIMIZE__ || defined __OPTIMIZE_SIZE__   // The compiler clears them for speed alone.
    return true;
#endif
    static const bool processor_tells = [] {
        uint32_t eax, ebx, ecx, edx;
        return __get_cpuid_count(0xD, 1, &eax, &ebx, &ecx, &edx) && eax & 4;
    }();
    if (!processor_tells) return true;
    uint32_t in_use, high;
    asm volatile("xgetbv" : "=a"(in_use), "=d"(high) : "c"(1));
    constexpr uint32_t avx_state = 4;
    return !(in_use & avx_state);
}
