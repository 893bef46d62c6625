// Sums and extremes of the pixels of an image. Steps are the distances of rows in bytes, also 0 or below.
#pragma once
#include "zel/core/status.h"
#include "zel/core/types.h"

// One channel of an image, where a mask of its size, if there is one, isn't 0
template <class Sample> struct ZelChannel {
    const Sample* src;
    int src_step;
    ZelSize size;
    int samples = 1, channel = 0;   // of a pixel, and which of them
    const uint8_t* mask = nullptr;
    int mask_step = 0;
};

struct ZelMoments {
    int64_t count;
    double sum, squares;   // of the differences to `mean`
};
template <class Sample> ZelMoments zelImgMoments(const ZelChannel<Sample>& pixels, double mean = 0);

// Of equal ones the first, row by row. Without any pixel, `min` is the type's highest value and `max` its
// lowest, so that those of an image can be found part by part.
template <class Sample> struct ZelExtremes {
    Sample min, max;
    ZelPoint min_at, max_at;
};
template <class Sample> ZelExtremes<Sample> zelImgExtremes(const ZelChannel<Sample>& pixels);

template <class Sample, class Result>
using Reduction = ZelStatus(const Sample* src, int src_step, ZelSize roi, Result* result);
Reduction<uint8_t, uint8_t> zelImgMax_8u_c1;
Reduction<uint16_t, uint16_t> zelImgMax_16u_c1;
Reduction<int16_t, int16_t> zelImgMax_16s_c1, zelImgMin_16s_c1;
Reduction<uint8_t, double> zelImgSum_8u_c1;
Reduction<uint16_t, double> zelImgSum_16u_c1;
Reduction<int16_t, double> zelImgMean_16s_c1;

// Of the whole population. Either result may be null.
ZelStatus zelImgMeanStdDev_8u_c1(const uint8_t* src, int src_step, ZelSize roi, double* mean,
                                 double* std_dev);

// The largest difference
template <class Sample> using NormOfDifference = ZelStatus(const Sample* src1, int src1_step,
                                                           const Sample* src2, int src2_step, ZelSize roi,
                                                           double* norm);
NormOfDifference<uint8_t> zelImgNormDiffInf_8u_c1;
NormOfDifference<uint16_t> zelImgNormDiffInf_16u_c1;
