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
    int step;
    zelImgFree(zelImgMalloc_8u_c1(64, 2, &step));
    EXPECT_EQ(step, 64);
    zelImgFree(zelImgMalloc_8u_c1(65, 2, &step));
    EXPECT_EQ(step, 128);
    zelImgFree(zelImgMalloc_16u_c3(100, 1, &step));
    EXPECT_EQ(step, 640);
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
