// Which of seven levels this processor has, and so which of six builds of the operations it runs.
#pragma once
#include "zel/core/status.h"

enum ZelCpuLevel : int32_t {
    zelCpuLevelPortable,
    zelCpuLevelSse2,
    zelCpuLevelSsse3,
    zelCpuLevelSsse3Movbe,   // runs the build of zelCpuLevelSsse3
    zelCpuLevelSse41,
    zelCpuLevelAvx,
    zelCpuLevelAvx2
};

// Read by every operation. Portable until zelInit has run.
extern ZelCpuLevel zelDispatchLevel;

enum ZelCpuFeature : uint64_t {
    ZEL_CPU_MMX = 0x1,
    ZEL_CPU_SSE = 0x2,
    ZEL_CPU_SSE2 = 0x4,
    ZEL_CPU_SSE3 = 0x8,
    ZEL_CPU_SSSE3 = 0x10,
    ZEL_CPU_MOVBE = 0x20,
    ZEL_CPU_SSE41 = 0x40,
    ZEL_CPU_SSE42 = 0x80,
    ZEL_CPU_AVX = 0x100,
    ZEL_CPU_AVX_OS = 0x200,   // the operating system keeps the wide registers
    ZEL_CPU_AES = 0x400,
    ZEL_CPU_CLMUL = 0x800,
    ZEL_CPU_FAMILY_0B_EXT = 0x1000,
    ZEL_CPU_RDRAND = 0x2000,
    ZEL_CPU_F16C = 0x4000,
    ZEL_CPU_AVX2 = 0x8000,   // with FMA, BMI1 and BMI2
    ZEL_CPU_ADX = 0x10000,
    ZEL_CPU_RDSEED = 0x20000,
    ZEL_CPU_PREFETCHW = 0x40000,
    ZEL_CPU_SHA = 0x80000,
    ZEL_CPU_FAMILY_0B_MODEL_1 = 0x80000000
};
using ZelCpuFeatures = uint64_t;   // a mask of ZelCpuFeature

// The features that the chosen level may use.
extern ZelCpuFeatures zelEnabledCpuFeatures;

// Chooses the level. Returns 0, or the warning zelStsNonTavixCpu on a processor of another vendor.
ZelStatus zelInit();

// A caller that stores this value in *features asks for an identification leaf of its own choice.
inline constexpr uint64_t ZEL_CPU_FEATURE_QUERY_MAGIC = 0x7165757269647570;

// Writes the detected features. Four words at `cpuid`, if given, receive EAX to EDX of leaf 1, or after
// ZEL_CPU_FEATURE_QUERY_MAGIC of leaf cpuid[0], sub-leaf cpuid[2].
ZelStatus zelGetCpuFeatures(ZelCpuFeatures* features, uint32_t* cpuid);

// The size in bytes of the largest data cache; 0 with the warning zelStsUnknownCacheSize if nothing tells it.
ZelStatus zelGetMaxCacheSize(int32_t* size);

namespace zel {
// One answer of the identification instruction.
struct CpuidWords {
    uint32_t eax, ebx, ecx, edx;
};
using Cpuid = CpuidWords (*)(uint32_t leaf, uint32_t subleaf);

ZelCpuFeatures features_of(Cpuid cpuid, uint64_t saved_state);   // saved_state: extended control register 0
ZelCpuLevel best_level(ZelCpuFeatures features);
ZelCpuFeatures features_at(ZelCpuLevel level, ZelCpuFeatures detected);
int64_t largest_cache(Cpuid cpuid);   // in bytes, 0 if the processor doesn't tell
}
