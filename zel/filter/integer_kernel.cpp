#include <algorithm>
#include <cmath>
#include <limits>
#include <type_traits>

#include "zel/filter/operations.h"
#include "zel/filter/weighted_sum.h"
#include "zel/filter/window.h"

using namespace zel;

namespace {
struct Quotient {
    int64_t divisor;

    int64_t operator()(int64_t sum) const {   // to the nearest number, halves to even
        const int64_t quotient = sum / divisor, twice = 2 * std::abs(sum % divisor), one = std::abs(divisor);
        if (twice < one || (twice == one && quotient % 2 == 0)) return quotient;
        return quotient + ((sum < 0) == (divisor < 0) ? 1 : -1);
    }
};
struct Reciprocal {
    float factor;

    int64_t operator()(int64_t sum) const {
        return static_cast<int64_t>(std::nearbyint(static_cast<float>(sum) * factor));
    }
};

template <class Sample, class Scale>
void filter_plainly(const Sample* src, int64_t src_step, Sample* dst, int64_t dst_step, ZelSize roi,
                    const Tap<int32_t>* first, const Tap<int32_t>* last, Scale scaled) {
    using Limits = std::numeric_limits<Sample>;
    for (int64_t y = 0; y < roi.height; ++y)
        for (int64_t x = 0; x < roi.width; ++x) {
            int64_t sum = 0;
            for (const Tap<int32_t>* tap = first; tap < last; ++tap)
                sum += int64_t{*byte_offset(src + x, y * src_step + tap->offset)} * tap->value;
            byte_offset(dst, y * dst_step)[x] =
                static_cast<Sample>(std::clamp<int64_t>(scaled(sum), Limits::min(), Limits::max()));
        }
}

template <class Sample> ZelStatus filter(const Sample* src, int src_step, Sample* dst, int dst_step,
                                         ZelSize roi, const int32_t* kernel, ZelSize size, ZelPoint anchor,
                                         int divisor) {
    constexpr bool is_8_bit = sizeof(Sample) == 1;
    constexpr int64_t bytes = sizeof(Sample), largest_sample = is_8_bit ? 255 : 32768;
    if (!src || !dst || !kernel) return zelStsNullPtrErr;
    if (roi.width < 1 || roi.height < 1 || size.width < 1 || size.height < 1) return zelStsSizeErr;
    if (!divisor) return zelStsDivisorErr;
    if ((int64_t{roi.width} + size.width - 1) * bytes > src_step || roi.width * bytes > dst_step)
        return zelStsStepErr;

    const auto taps = window_of(kernel, size, anchor, src_step, bytes);
    if (!taps) return zelStsMemAllocErr;
    Tap<int32_t>* const first = taps.get();
    const auto last = std::remove_if(first, first + int64_t{size.width} * size.height,
                                     [](const auto& tap) { return !tap.value; });
    int64_t weight = 0;
    std::for_each(first, last, [&](const auto& tap) { weight += std::abs(int64_t{tap.value}); });

    const bool power_of_two = divisor > 0 && !(divisor & (divisor - 1));
    const float factor = 1 / static_cast<float>(divisor);
    const bool fits = weight <= std::min<int64_t>(INT16_MAX, (1 << 24) / largest_sample);
    if (fits && (power_of_two || is_8_bit)) {
        const int64_t count = (last - first + 1) / 2;
        const std::unique_ptr<ZelTapPair[]> pairs(new (std::nothrow) ZelTapPair[count]);
        if (!pairs) return zelStsMemAllocErr;
        for (int64_t i = 0; i < count; ++i) {
            const Tap<int32_t>& a = first[2 * i];
            const Tap<int32_t> b = &a + 1 < last ? *(&a + 1) : Tap<int32_t>{a.offset, 0};
            pairs[i] = {a.offset, b.offset,
                        static_cast<int32_t>((a.value & 0xFFFF) | uint32_t(b.value) << 16)};
        }
        if constexpr (is_8_bit)
            zelFilterWeightedSum_8u(src, src_step, dst, dst_step, roi, pairs.get(), count, factor);
        else
            zelFilterWeightedSum_16s(src, src_step, dst, dst_step, roi, pairs.get(), count, factor);
    } else if (power_of_two || !is_8_bit) {
        filter_plainly(src, src_step, dst, dst_step, roi, first, last, Quotient{divisor});
    } else {
        filter_plainly(src, src_step, dst, dst_step, roi, first, last, Reciprocal{factor});
    }
    return zelStsNoErr;
}
}

ZelStatus zelImgFilterRow_8u_c1(const uint8_t* src, int src_step, uint8_t* dst, int dst_step, ZelSize roi,
                                const int32_t* kernel, int kernel_size, int anchor, int divisor) {
    return filter(src, src_step, dst, dst_step, roi, kernel, {kernel_size, 1}, {anchor, 0}, divisor);
}
ZelStatus zelImgFilterColumn_8u_c1(const uint8_t* src, int src_step, uint8_t* dst, int dst_step, ZelSize roi,
                                   const int32_t* kernel, int kernel_size, int anchor, int divisor) {
    return filter(src, src_step, dst, dst_step, roi, kernel, {1, kernel_size}, {0, anchor}, divisor);
}
ZelStatus zelImgFilter2D_8u_c1(const uint8_t* src, int src_step, uint8_t* dst, int dst_step, ZelSize roi,
                               const int32_t* kernel, ZelSize kernel_size, ZelPoint anchor, int divisor) {
    return filter(src, src_step, dst, dst_step, roi, kernel, kernel_size, anchor, divisor);
}
ZelStatus zelImgFilter2D_16s_c1(const int16_t* src, int src_step, int16_t* dst, int dst_step, ZelSize roi,
                                const int32_t* kernel, ZelSize kernel_size, ZelPoint anchor, int divisor) {
    return filter(src, src_step, dst, dst_step, roi, kernel, kernel_size, anchor, divisor);
}
