#include "zel/core/memory.h"

#include <gtest/gtest.h>

#include <cfloat>
#include <cstring>

#include "zel/core/mxcsr.h"

TEST(Memory, BlocksAreAlignedAndWhole) {
    for (int bytes : {1, 63, 64, 65, 4096}) {
        void* const block = zelMalloc(bytes);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 64, 0u);
        memset(block, 1, bytes);
        zelFree(block);
    }
    zelFree(nullptr);
}

TEST(Memory, VectorsHoldTheirElements) {
    const auto check = [](auto* allocate) {
        auto* const vector = allocate(1000);
        memset(vector, 1, 1000 * sizeof *vector);
        zelVecFree(vector);
        constexpr int64_t too_much = int64_t{1} << 31;   // in bytes
        EXPECT_EQ(allocate(static_cast<int>(too_much / sizeof *vector)), nullptr) << sizeof *vector;
    };
    check(zelVecMalloc_8u);
    check(zelVecMalloc_16u);
    check(zelVecMalloc_32s);
    check(zelVecMalloc_32f);
    check(zelVecMalloc_64f);
}

TEST(Memory, WhatCannotBeIsNull) {
    EXPECT_EQ(zelMalloc(0), nullptr);
    EXPECT_EQ(zelMalloc(-5), nullptr);
    EXPECT_EQ(zelVecMalloc_64f(0), nullptr);
    EXPECT_EQ(zelVecMalloc_64f(1 << 29), nullptr);   // 4 GiB, which 32 bits take for 0
    int step = 1;
    EXPECT_EQ(zelImgMalloc_8u_c1(0, 5, &step), nullptr);
    EXPECT_EQ(step, 0);
    EXPECT_EQ(zelImgMalloc_32f_c1(1 << 16, 1 << 16, &step), nullptr);
    EXPECT_EQ(step, 4 << 16);
    EXPECT_EQ(zelImgMalloc_8u_c1(5, 5, nullptr), nullptr);
}

TEST(Memory, RowsOfImagesAreAligned) {
    const auto step = [](auto* allocate, int width) {
        int step;
        auto* const image = allocate(width, 2, &step);
        memset(image, 1, 2 * step);
        zelImgFree(image);
        return step;
    };
    EXPECT_EQ(step(zelImgMalloc_8u_c1, 64), 64);
    EXPECT_EQ(step(zelImgMalloc_8u_c1, 65), 128);
    EXPECT_EQ(step(zelImgMalloc_8u_c3, 100), 320);
    EXPECT_EQ(step(zelImgMalloc_16u_c1, 100), 256);
    EXPECT_EQ(step(zelImgMalloc_16u_c3, 100), 640);
    EXPECT_EQ(step(zelImgMalloc_16s_c1, 100), 256);
    EXPECT_EQ(step(zelImgMalloc_32s_c1, 100), 448);
    EXPECT_EQ(step(zelImgMalloc_32f_c1, 100), 448);
}

TEST(Mxcsr, RoundingIsSetAndPutBack) {
    const uint32_t before = zelGetMxcsr();
    EXPECT_EQ(zelSetMxcsrRounding(zelMxcsrTowardZero), before);
    EXPECT_EQ(zelGetMxcsr() & zelMxcsrRounding, zelMxcsrTowardZero);
    zelSetMxcsrRounding(before);
    EXPECT_EQ(zelGetMxcsr(), before);
    EXPECT_EQ(zelSetMxcsrMasked(zelMxcsrFlushToZero, zelMxcsrFlushToZero), before);
    volatile float least = FLT_MIN;
    EXPECT_EQ(least / 2, 0);
    zelSetMxcsr(before | 0xFFFF0000);   // reserved bits
    EXPECT_EQ(zelGetMxcsr(), before);
}
