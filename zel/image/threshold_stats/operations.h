// Thresholds, comparisons and counts of pixels. Steps are the distances of rows in bytes.
#pragma once
#include "zel/core/operation.h"

// Samples beyond a threshold become the threshold or a value; those equal to it stay. Pixels of several
// samples have pointers in place of the thresholds and values, to one for each channel. The alpha of ac4 is
// neither read nor written.
template <class Sample, class... Limits> using Threshold = ZelStatus(const Sample* src, int src_step,
                                                                     Sample* dst, int dst_step, ZelSize roi,
                                                                     Limits... limits);

// LAYOUT(name, sample, type of thresholds and values, samples of a pixel, those that have a threshold)
#define ZEL_THRESHOLD_LAYOUTS(LAYOUT)                \
    LAYOUT(8u_c1, uint8_t, uint8_t, 1, 1)            \
    LAYOUT(8u_c3, uint8_t, const uint8_t*, 3, 3)     \
    LAYOUT(8u_c4, uint8_t, const uint8_t*, 4, 4)     \
    LAYOUT(8u_ac4, uint8_t, const uint8_t*, 4, 3)    \
    LAYOUT(16u_c1, uint16_t, uint16_t, 1, 1)         \
    LAYOUT(16u_c3, uint16_t, const uint16_t*, 3, 3)  \
    LAYOUT(16u_c4, uint16_t, const uint16_t*, 4, 4)  \
    LAYOUT(16u_ac4, uint16_t, const uint16_t*, 4, 3) \
    LAYOUT(16s_c1, int16_t, int16_t, 1, 1)           \
    LAYOUT(16s_c3, int16_t, const int16_t*, 3, 3)    \
    LAYOUT(16s_c4, int16_t, const int16_t*, 4, 4)    \
    LAYOUT(16s_ac4, int16_t, const int16_t*, 4, 3)   \
    LAYOUT(32f_c1, float, float, 1, 1)               \
    LAYOUT(32f_c3, float, const float*, 3, 3)        \
    LAYOUT(32f_c4, float, const float*, 4, 4)        \
    LAYOUT(32f_ac4, float, const float*, 4, 3)

// The last takes: lower threshold, its value, upper threshold, its value.
#define ZEL_THRESHOLDS(layout, Sample, Limit, samples, limited)                    \
    ZEL_OPERATION(zelImgThresholdGT_##layout, Threshold<Sample, Limit>);           \
    ZEL_OPERATION(zelImgThresholdLT_##layout, Threshold<Sample, Limit>);           \
    ZEL_OPERATION(zelImgThresholdGTVal_##layout, Threshold<Sample, Limit, Limit>); \
    ZEL_OPERATION(zelImgThresholdLTVal_##layout, Threshold<Sample, Limit, Limit>); \
    ZEL_OPERATION(zelImgThresholdLTValGTVal_##layout, Threshold<Sample, Limit, Limit, Limit, Limit>);
ZEL_THRESHOLD_LAYOUTS(ZEL_THRESHOLDS)
#undef ZEL_THRESHOLDS

enum ZelCmpOp : int32_t { zelCmpLess, zelCmpLessEq, zelCmpEq, zelCmpGreaterEq, zelCmpGreater };

// A mask: 255 where the comparison `src op value` is true, else 0.
ZEL_OPERATION(zelImgCompareC_8u_c1, ZelStatus(const uint8_t* src, int src_step, uint8_t value, uint8_t* dst,
                                              int dst_step, ZelSize roi, ZelCmpOp op));

enum ZelDataType : int32_t { zelDataType8u = 1, zelDataType16u = 5, zelDataType16s = 7, zelDataType32f = 13 };

// Says which samples a histogram counts together: bin k those from level k to below level k + 1. It may be
// moved and copied.
struct ZelHistogramSpec;

// Bytes for the specification and for the buffer that counting needs. `level_counts` has one for each of 1, 3
// or 4 channels.
ZelStatus zelImgHistogramGetSize(ZelDataType type, ZelSize roi, const int* level_counts, int channels,
                                 int uniform, int* spec_size, int* buffer_size);

// Spreads the levels evenly from the lower bound to the upper one. Those of integers are truncated; the
// warning zelStsSizeWrn says that some are equal.
ZelStatus zelImgHistogramUniformInit(ZelDataType type, const float* lower, const float* upper,
                                     const int* level_counts, int channels, ZelHistogramSpec* spec);

ZelStatus zelImgHistogramGetLevels(const ZelHistogramSpec* spec, float* const* levels);

// Counts by the levels of the first channel. `histogram` has one number less than there are levels.
template <class Sample> using CountInBins = ZelStatus(const Sample* src, int src_step, ZelSize roi,
                                                      int* histogram, const ZelHistogramSpec* spec,
                                                      uint8_t* buffer);
CountInBins<uint8_t> zelImgHistogram_8u_c1;
CountInBins<uint16_t> zelImgHistogram_16u_c1;
CountInBins<int16_t> zelImgHistogram_16s_c1;

namespace zel {
// How many samples have each of the 256 values. Nothing is checked.
void count_bytes(const uint8_t* src, int64_t step, ZelSize roi, uint32_t* counters);
}
