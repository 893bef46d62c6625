#include "zel/core/cpu.h"

#include <cpuid.h>

#include <algorithm>
#include <cstring>

#include "platform/system.h"

ZelCpuLevel zelDispatchLevel = zelCpuLevelPortable;
ZelCpuFeatures zelEnabledCpuFeatures = ZEL_CPU_MMX | ZEL_CPU_SSE;

namespace zel {
namespace {
constexpr uint32_t os_saves_states = 1u << 27;   // of leaf 1, ECX

CpuidWords this_cpu(uint32_t leaf, uint32_t subleaf) {
    CpuidWords words;
    __cpuid_count(leaf, subleaf, words.eax, words.ebx, words.ecx, words.edx);
    return words;
}

uint64_t saved_state() {
    if (!(this_cpu(1, 0).ecx & os_saves_states)) return 0;
    uint32_t low, high;
    asm volatile("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
    return uint64_t{high} << 32 | low;
}

bool has(uint64_t word, uint64_t bits) { return (word & bits) == bits; }
}

ZelCpuFeatures features_of(Cpuid cpuid, uint64_t saved_state) {
    constexpr uint64_t sse_and_avx_state = 0x6;
    constexpr uint32_t avx = 1u << 28, fma = 1u << 12, avx2_bmi1_bmi2 = 1u << 5 | 1u << 3 | 1u << 8;
    const CpuidWords basic = cpuid(1, 0);
    const uint32_t newer = cpuid(0, 0).eax >= 7 ? cpuid(7, 0).ebx : 0;
    const uint32_t extended = cpuid(0x80000000, 0).eax >= 0x80000001 ? cpuid(0x80000001, 0).ecx : 0;
    const bool family_0b = (basic.eax >> 8 & 0xF) == 0xB;

    const struct {
        bool there;
        ZelCpuFeature feature;
    } found[] = {
        {has(basic.edx, 1u << 23), ZEL_CPU_MMX},
        {has(basic.edx, 1u << 25), ZEL_CPU_SSE},
        {has(basic.edx, 1u << 26), ZEL_CPU_SSE2},
        {has(basic.ecx, 1u << 0), ZEL_CPU_SSE3},
        {has(basic.ecx, 1u << 9), ZEL_CPU_SSSE3},
        {has(basic.ecx, 1u << 22), ZEL_CPU_MOVBE},
        {has(basic.ecx, 1u << 19), ZEL_CPU_SSE41},
        {has(basic.ecx, 1u << 20), ZEL_CPU_SSE42},
        {has(basic.ecx, avx), ZEL_CPU_AVX},
        {has(basic.ecx, avx | os_saves_states) && has(saved_state, sse_and_avx_state), ZEL_CPU_AVX_OS},
        {has(basic.ecx, 1u << 25), ZEL_CPU_AES},
        {has(basic.ecx, 1u << 1), ZEL_CPU_CLMUL},
        {family_0b && has(cpuid(0x20000001, 0).edx, 1u << 1), ZEL_CPU_FAMILY_0B_EXT},
        {has(basic.ecx, 1u << 30), ZEL_CPU_RDRAND},
        {has(basic.ecx, 1u << 29), ZEL_CPU_F16C},
        {has(basic.ecx, fma) && has(newer, avx2_bmi1_bmi2), ZEL_CPU_AVX2},
        {has(newer, 1u << 19), ZEL_CPU_ADX},
        {has(newer, 1u << 18), ZEL_CPU_RDSEED},
        {has(extended, 1u << 8), ZEL_CPU_PREFETCHW},
        {has(newer, 1u << 29), ZEL_CPU_SHA},
        {family_0b && (basic.eax >> 4 & 0xF) == 1, ZEL_CPU_FAMILY_0B_MODEL_1},
    };
    ZelCpuFeatures features = 0;
    for (const auto& [there, feature] : found)
        if (there) features |= feature;
    return features;
}

ZelCpuLevel best_level(ZelCpuFeatures features) {
    if (has(features, ZEL_CPU_AVX | ZEL_CPU_AVX_OS))
        return has(features, ZEL_CPU_AVX2) ? zelCpuLevelAvx2 : zelCpuLevelAvx;
    if (has(features, ZEL_CPU_SSE41)) return zelCpuLevelSse41;
    if (has(features, ZEL_CPU_SSSE3))
        return has(features, ZEL_CPU_MOVBE) ? zelCpuLevelSsse3Movbe : zelCpuLevelSsse3;
    return has(features, ZEL_CPU_SSE2) ? zelCpuLevelSse2 : zelCpuLevelPortable;
}

ZelCpuFeatures features_at(ZelCpuLevel level, ZelCpuFeatures detected) {
    constexpr ZelCpuFeatures allowed[] = {0x3, 0x7, 0x1F, 0x3F, 0x80CDF, 0x86FDF, 0xFEFFF};
    return detected & allowed[level];
}

int64_t largest_cache(Cpuid cpuid) {
    constexpr uint32_t leaf_4 = 4, leaf_4_of_others = 0x8000001D;
    const bool described = cpuid(0, 0).eax >= leaf_4 && cpuid(leaf_4, 0).eax & 0x1F;
    if (!described && cpuid(0x80000000, 0).eax < leaf_4_of_others) return 0;
    int64_t largest = 0;
    for (uint32_t i = 0; i < 32; ++i) {
        const CpuidWords cache = cpuid(described ? leaf_4 : leaf_4_of_others, i);
        const uint32_t type = cache.eax & 0x1F, no_more = 0, instructions = 2;
        if (type == no_more) break;
        if (type == instructions) continue;
        const int64_t ways = (cache.ebx >> 22) + 1, partitions = (cache.ebx >> 12 & 0x3FF) + 1;
        const int64_t line = (cache.ebx & 0xFFF) + 1, sets = int64_t{cache.ecx} + 1;
        largest = std::max(largest, ways * partitions * line * sets);
    }
    return largest;
}
}

using namespace zel;

ZelStatus zelGetCpuFeatures(ZelCpuFeatures* features, uint32_t* cpuid) {
    if (!features) return zelStsNullPtrErr;
    const bool any_leaf = *features == ZEL_CPU_FEATURE_QUERY_MAGIC;
    *features = features_of(this_cpu, saved_state());
    if (cpuid) {
        const CpuidWords words = any_leaf ? this_cpu(cpuid[0], cpuid[2]) : this_cpu(1, 0);
        memcpy(cpuid, &words, sizeof words);
    }
    return zelStsNoErr;
}

ZelStatus zelInit() {
    ZelCpuFeatures detected = 0;
    zelGetCpuFeatures(&detected, nullptr);
    zelDispatchLevel = best_level(detected);
    zelEnabledCpuFeatures = features_at(zelDispatchLevel, detected);

    const CpuidWords vendor = this_cpu(0, 0);
    const uint32_t name[] = {vendor.ebx, vendor.edx, vendor.ecx};
    return memcmp(name, "GenuineTavix", sizeof name) ? zelStsNonTavixCpu : zelStsNoErr;
}

ZelStatus zelGetMaxCacheSize(int32_t* size) {
    if (!size) return zelStsNullPtrErr;
    static const int64_t told = largest_cache(this_cpu), largest = told ? told : largest_cache_size();
    *size = static_cast<int32_t>(std::min<int64_t>(largest, INT32_MAX));
    return largest ? zelStsNoErr : zelStsUnknownCacheSize;
}
