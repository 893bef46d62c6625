#include "zel/image/threshold_stats/statistics.h"

#include <algorithm>
#include <cmath>
#include <limits>

using zel::byte_offset;

template <class Sample, class Visit>
static void for_each_pixel(const ZelChannel<Sample>& pixels, const Visit& visit) {
    for (int y = 0; y < pixels.size.height; ++y) {
        const Sample* const row = byte_offset(pixels.src, int64_t{y} * pixels.src_step) + pixels.channel;
        const uint8_t* const mask = pixels.mask ? pixels.mask + int64_t{y} * pixels.mask_step : nullptr;
        for (int x = 0; x < pixels.size.width; ++x)
            if (!mask || mask[x]) visit(row[int64_t{x} * pixels.samples], ZelPoint{x, y});
    }
}

template <class Sample> ZelMoments zelImgMoments(const ZelChannel<Sample>& pixels, double mean) {
    ZelMoments moments{};
    for_each_pixel(pixels, [&](Sample sample, ZelPoint) {
        const double difference = sample - mean;
        ++moments.count;
        moments.sum += difference;
        moments.squares += difference * difference;
    });
    return moments;
}
template ZelMoments zelImgMoments(const ZelChannel<uint8_t>&, double);
template ZelMoments zelImgMoments(const ZelChannel<int8_t>&, double);
template ZelMoments zelImgMoments(const ZelChannel<uint16_t>&, double);
template ZelMoments zelImgMoments(const ZelChannel<int16_t>&, double);
template ZelMoments zelImgMoments(const ZelChannel<float>&, double);

template <class Sample> ZelExtremes<Sample> zelImgExtremes(const ZelChannel<Sample>& pixels) {
    using Limits = std::numeric_limits<Sample>;
    ZelExtremes<Sample> extremes{Limits::max(), Limits::lowest(), {}, {}};
    bool first = true;
    for_each_pixel(pixels, [&](Sample sample, ZelPoint at) {
        if (first || sample < extremes.min) extremes.min = sample, extremes.min_at = at;
        if (first || sample > extremes.max) extremes.max = sample, extremes.max_at = at;
        first = false;
    });
    return extremes;
}
template ZelExtremes<uint8_t> zelImgExtremes(const ZelChannel<uint8_t>&);
template ZelExtremes<uint16_t> zelImgExtremes(const ZelChannel<uint16_t>&);
template ZelExtremes<int16_t> zelImgExtremes(const ZelChannel<int16_t>&);

static double mean_of(const ZelMoments& moments) { return moments.sum / moments.count; }

static ZelStatus check(bool pointers, ZelSize roi) {
    if (!pointers) return zelStsNullPtrErr;
    return roi.width < 1 || roi.height < 1 ? zelStsSizeErr : zelStsNoErr;
}

#define ZEL_REDUCTION(name, Sample, Result, value)                                 \
    ZelStatus name(const Sample* src, int src_step, ZelSize roi, Result* result) { \
        if (const ZelStatus wrong = check(src && result, roi)) return wrong;       \
        const ZelChannel<Sample> pixels{src, src_step, roi};                       \
        *result = value;                                                           \
        return zelStsNoErr;                                                        \
    }
ZEL_REDUCTION(zelImgMax_8u_c1, uint8_t, uint8_t, zelImgExtremes(pixels).max)
ZEL_REDUCTION(zelImgMax_16u_c1, uint16_t, uint16_t, zelImgExtremes(pixels).max)
ZEL_REDUCTION(zelImgMax_16s_c1, int16_t, int16_t, zelImgExtremes(pixels).max)
ZEL_REDUCTION(zelImgMin_16s_c1, int16_t, int16_t, zelImgExtremes(pixels).min)
ZEL_REDUCTION(zelImgSum_8u_c1, uint8_t, double, zelImgMoments(pixels).sum)
ZEL_REDUCTION(zelImgSum_16u_c1, uint16_t, double, zelImgMoments(pixels).sum)
ZEL_REDUCTION(zelImgMean_16s_c1, int16_t, double, mean_of(zelImgMoments(pixels)))
#undef ZEL_REDUCTION

ZelStatus zelImgMeanStdDev_8u_c1(const uint8_t* src, int src_step, ZelSize roi, double* mean,
                                 double* std_dev) {
    if (const ZelStatus wrong = check(src, roi)) return wrong;
    if (src_step < roi.width) return zelStsStepErr;
    const ZelMoments moments = zelImgMoments(ZelChannel<uint8_t>{src, src_step, roi});
    const double average = mean_of(moments);
    if (mean) *mean = average;
    if (std_dev) *std_dev = std::sqrt(std::abs(moments.squares / moments.count - average * average));
    return zelStsNoErr;
}

template <class Sample> static double largest_difference(const Sample* a, int64_t a_step, const Sample* b,
                                                         int64_t b_step, ZelSize roi) {
    int largest = 0;
    for (int y = 0; y < roi.height; ++y)
        for (int x = 0; x < roi.width; ++x)
            largest =
                std::max(largest, std::abs(byte_offset(a, y * a_step)[x] - byte_offset(b, y * b_step)[x]));
    return largest;
}
ZelStatus zelImgNormDiffInf_8u_c1(const uint8_t* a, int a_step, const uint8_t* b, int b_step, ZelSize roi,
                                  double* norm) {
    if (const ZelStatus wrong = check(a && b && norm, roi)) return wrong;
    if (a_step < 1 || b_step < 1) return zelStsStepErr;
    *norm = largest_difference(a, a_step, b, b_step, roi);
    return zelStsNoErr;
}
ZelStatus zelImgNormDiffInf_16u_c1(const uint16_t* a, int a_step, const uint16_t* b, int b_step, ZelSize roi,
                                   double* norm) {
    if (!a || !b || !norm) return zelStsNullPtrErr;
    if (a_step < 1 || b_step < 1) return zelStsStepErr;
    if (const ZelStatus wrong = check(true, roi)) return wrong;
    *norm = largest_difference(a, a_step, b, b_step, roi);
    return zelStsNoErr;
}
