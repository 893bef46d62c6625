#include "zel/core/cpu.h"

#include <cpuid.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <map>

namespace {
constexpr uint32_t os_and_avx = 1u << 27 | 1u << 28, fma = 1u << 12, sse41 = 1u << 19, ssse3 = 1u << 9,
                   movbe = 1u << 22, sse2 = 1u << 26, avx2_bmi = 1u << 5 | 1u << 3 | 1u << 8;

// A made-up processor: what it answers to each leaf and sub-leaf.
std::map<std::pair<uint32_t, uint32_t>, zel::CpuidWords> processor;
zel::CpuidWords answer(uint32_t leaf, uint32_t subleaf) {
    const auto found = processor.find({leaf, subleaf});
    return found == processor.end() ? zel::CpuidWords{} : found->second;
}

TEST(Cpu, LevelFollowsTheFeatureWords) {
    const struct {
        const char* name;
        uint32_t highest_leaf, ecx, edx, leaf_7;
        uint64_t saved_state;
        ZelCpuLevel level;
    } cases[] = {
        {"nothing", 1, 0, 0, 0, 0, zelCpuLevelPortable},
        {"SSE2", 1, 0, sse2, 0, 0, zelCpuLevelSse2},
        {"MOVBE alone", 1, movbe, sse2, 0, 0, zelCpuLevelSse2},
        {"SSSE3", 1, ssse3, sse2, 0, 0, zelCpuLevelSsse3},
        {"SSSE3 and MOVBE", 1, ssse3 | movbe, sse2, 0, 0, zelCpuLevelSsse3Movbe},
        {"SSE4.1", 1, sse41 | ssse3, sse2, 0, 0, zelCpuLevelSse41},
        {"AVX without the system's support", 7, os_and_avx | sse41, sse2, 0, 2, zelCpuLevelSse41},
        {"AVX", 7, os_and_avx | sse41, sse2, 0, 7, zelCpuLevelAvx},
        {"AVX2 without FMA", 7, os_and_avx | sse41, sse2, avx2_bmi, 7, zelCpuLevelAvx},
        {"AVX2 without BMI2", 7, os_and_avx | fma, sse2, avx2_bmi & ~(1u << 8), 7, zelCpuLevelAvx},
        {"AVX2", 7, os_and_avx | fma, sse2, avx2_bmi, 7, zelCpuLevelAvx2},
        {"a leaf 7 that isn't there", 6, os_and_avx | fma, sse2, avx2_bmi, 7, zelCpuLevelAvx},
    };
    for (const auto& c : cases) {
        processor = {{{0, 0}, {c.highest_leaf, 0, 0, 0}},
                     {{1, 0}, {0, 0, c.ecx, c.edx}},
                     {{7, 0}, {0, c.leaf_7, 0, 0}}};
        EXPECT_EQ(zel::best_level(zel::features_of(answer, c.saved_state)), c.level) << c.name;
    }
}

TEST(Cpu, OneFamilyHasFeaturesOfItsOwn) {
    for (const uint32_t family : {0xB, 0x6}) {
        processor = {{{1, 0}, {family << 8 | 1 << 4, 0, 0, 0}}, {{0x20000001, 0}, {0, 0, 0, 1u << 1}}};
        EXPECT_EQ(zel::features_of(answer, 0),
                  family == 0xB ? ZEL_CPU_FAMILY_0B_EXT | ZEL_CPU_FAMILY_0B_MODEL_1 : 0)
            << family;
    }
}

TEST(Cpu, EnabledFeaturesAreThoseOfTheLevel) {
    constexpr ZelCpuFeatures all = 0x800FFFFF;
    EXPECT_EQ(zel::features_at(zelCpuLevelSsse3Movbe, all), 0x3Fu);
    EXPECT_FALSE(zel::features_at(zelCpuLevelAvx, all) & ZEL_CPU_MOVBE);
    EXPECT_TRUE(zel::features_at(zelCpuLevelAvx2, all) & ZEL_CPU_MOVBE);
}

TEST(Cpu, LargestCacheIsFoundInEitherLeaf) {
    const auto cache = [](uint32_t type, uint32_t ways, uint32_t sets) {
        return zel::CpuidWords{type, (ways - 1) << 22 | 63, sets - 1, 0};   // lines of 64 bytes
    };
    constexpr uint32_t data = 1, instructions = 2, unified = 3;
    processor = {{{0, 0}, {4, 0, 0, 0}},
                 {{4, 0}, cache(data, 8, 64)},
                 {{4, 1}, cache(instructions, 16, 65536)},
                 {{4, 2}, cache(unified, 16, 8192)}};
    EXPECT_EQ(zel::largest_cache(answer), 8 << 20);
    processor = {{{0, 0}, {16, 0, 0, 0}},
                 {{0x80000000, 0}, {0x8000001F, 0, 0, 0}},
                 {{0x8000001D, 0}, cache(unified, 8, 1024)}};
    EXPECT_EQ(zel::largest_cache(answer), 512 << 10);
    processor.clear();
    EXPECT_EQ(zel::largest_cache(answer), 0);
}

TEST(Cpu, TheLargestCacheIsNoSmallerThanTheFirst) {
    int32_t size;
    const ZelStatus status = zelGetMaxCacheSize(&size);
    EXPECT_EQ(status, size ? zelStsNoErr : zelStsUnknownCacheSize);
    EXPECT_GE(size, sysconf(_SC_LEVEL1_DCACHE_SIZE));
    const int64_t told = zel::largest_cache([](uint32_t leaf, uint32_t subleaf) {
        zel::CpuidWords words;
        __cpuid_count(leaf, subleaf, words.eax, words.ebx, words.ecx, words.edx);
        return words;
    });
    if (told) EXPECT_EQ(size, told);   // The system may count a shared cache many times.
    EXPECT_EQ(zelGetMaxCacheSize(nullptr), zelStsNullPtrErr);
}

TEST(Cpu, AnyIdentificationLeafCanBeRead) {
    ZelCpuFeatures features = 0, again = ZEL_CPU_FEATURE_QUERY_MAGIC;
    uint32_t leaf_1[4], leaf_0[4] = {0, 0, 0, 0};
    EXPECT_EQ(zelGetCpuFeatures(&features, leaf_1), zelStsNoErr);
    EXPECT_EQ(zelGetCpuFeatures(&again, leaf_0), zelStsNoErr);
    EXPECT_EQ(features, again);
    EXPECT_EQ(bool(leaf_1[3] & sse2), bool(features & ZEL_CPU_SSE2));
    EXPECT_NE(memcmp(leaf_0, leaf_1, sizeof leaf_0), 0);
    EXPECT_EQ(zelGetCpuFeatures(nullptr, leaf_0), zelStsNullPtrErr);
}
}
