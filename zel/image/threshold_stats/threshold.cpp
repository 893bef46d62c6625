#include "zel/core/rows.h"
#include "zel/image/threshold_stats/operations.h"

namespace zel::ZEL_LEVEL {
namespace {

// What becomes of a sample. Which way round the comparisons stand decides about NaNs and signed zeros.
template <class T> struct ClampAbove {
    T limit;
    T operator()(T x) const { return x < limit ? x : limit; }
};
template <class T> struct ClampBelow {
    T limit;
    T operator()(T x) const { return x > limit ? x : limit; }
};
template <class T> struct ReplaceAbove {
    T limit, value;
    T operator()(T x) const { return limit < x ? value : x; }
};
template <class T> struct ReplaceBelow {
    T limit, value;
    T operator()(T x) const { return limit <= x ? x : value; }
};
template <class T> struct ReplaceOutside {
    T lower, lower_value, upper, upper_value;
    T operator()(T x) const { return upper < x ? upper_value : lower <= x ? x : lower_value; }
};

template <class Rule, int limited> struct Rules { Rule of_channel[limited]; };

template <class T, class Rule, int samples, int limited>
void threshold_row(const T* src, T* dst, int64_t width, Rules<Rule, limited> rules) {
#pragma GCC ivdep
    for (int64_t x = 0; x < width; ++x)
        for (int c = 0; c < limited; ++c) dst[x * samples + c] = rules.of_channel[c](src[x * samples + c]);
}

template <class T> bool is_given(T) { return true; }
template <class T> bool is_given(const T* limits) { return limits; }
template <class T> T of_channel(T limit, int) { return limit; }
template <class T> T of_channel(const T* limits, int channel) { return limits[channel]; }

template <class T> bool is_reversed(const ReplaceOutside<T>& rule) { return rule.lower > rule.upper; }
template <class Rule> bool is_reversed(const Rule&) { return false; }

template <template <class> class Rule, int samples, int limited, class T, class... Limits>
ZelStatus threshold(Rows<const T> src, Rows<T> dst, ZelSize roi, Limits... limits) {
    const bool pointers = src.data && dst.data && (... && is_given(limits));
    if (const ZelStatus wrong = check(pointers, roi, int(src.step), int(dst.step))) return wrong;
    Rules<Rule<T>, limited> rules;
    for (int c = 0; c < limited; ++c) {
        rules.of_channel[c] = {of_channel(limits, c)...};
        if (is_reversed(rules.of_channel[c])) return zelStsThresholdErr;
    }
    return for_each_row(threshold_row<T, Rule<T>, samples, limited>, src, dst, roi, rules);
}
}

#define ZEL_THRESHOLDS(layout, T, Limit, samples, limited)                                                  \
    ZelStatus zelImgThresholdGT_##layout(const T* src, int src_step, T* dst, int dst_step, ZelSize roi,     \
                                         Limit limit) {                                                     \
        return threshold<ClampAbove, samples, limited, T>({src, src_step}, {dst, dst_step}, roi, limit);    \
    }                                                                                                       \
    ZelStatus zelImgThresholdLT_##layout(const T* src, int src_step, T* dst, int dst_step, ZelSize roi,     \
                                         Limit limit) {                                                     \
        return threshold<ClampBelow, samples, limited, T>({src, src_step}, {dst, dst_step}, roi, limit);    \
    }                                                                                                       \
    ZelStatus zelImgThresholdGTVal_##layout(const T* src, int src_step, T* dst, int dst_step, ZelSize roi,  \
                                            Limit limit, Limit value) {                                     \
        return threshold<ReplaceAbove, samples, limited, T>({src, src_step}, {dst, dst_step}, roi, limit,   \
                                                            value);                                         \
    }                                                                                                       \
    ZelStatus zelImgThresholdLTVal_##layout(const T* src, int src_step, T* dst, int dst_step, ZelSize roi,  \
                                            Limit limit, Limit value) {                                     \
        return threshold<ReplaceBelow, samples, limited, T>({src, src_step}, {dst, dst_step}, roi, limit,   \
                                                            value);                                         \
    }                                                                                                       \
    ZelStatus zelImgThresholdLTValGTVal_##layout(const T* src, int src_step, T* dst, int dst_step,          \
                                                 ZelSize roi, Limit lower, Limit lower_value, Limit upper,  \
                                                 Limit upper_value) {                                       \
        return threshold<ReplaceOutside, samples, limited, T>({src, src_step}, {dst, dst_step}, roi, lower, \
                                                              lower_value, upper, upper_value);             \
    }
ZEL_THRESHOLD_LAYOUTS(ZEL_THRESHOLDS)
}
