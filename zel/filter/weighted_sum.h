// The loop of all filters with integer kernels.
#pragma once
#include "zel/core/operation.h"

// Two samples of a window, by how many bytes they lie from the one in the place of the result, and their
// 16-bit factors, that of the first sample in the low half.
struct ZelTapPair {
    int64_t first, second;
    int32_t taps;
};

// A window's sums are multiplied by `factor`. Every sum must be a number that single precision holds.
struct ZelTapPairs {
    const ZelTapPair* pairs;
    int64_t count;
    float factor;
};
template <class Sample> using WeightedSum = void(const Sample* src, int64_t src_step, Sample* dst,
                                                 int64_t dst_step, ZelSize roi, ZelTapPairs window);
ZEL_OPERATION(zelFilterWeightedSum_8u, WeightedSum<uint8_t>);
ZEL_OPERATION(zelFilterWeightedSum_16s, WeightedSum<int16_t>);
