#include "zel/filter/line_order.h"
#include "zel/filter/operations.h"
#include "zel/filter/weighted_sum.h"
#include "zel/filter/window.h"

using namespace zel;

namespace {
struct Kernel {
    const int32_t* taps;
    ZelSize size;
    ZelPoint anchor;
    int divisor;

    bool by_power_of_two() const { return divisor > 0 && !(divisor & (divisor - 1)); }
    float reciprocal() const { return 1 / static_cast<float>(divisor); }
};

void run(const Planes<uint8_t>& p, const ZelTapPairs& window) {
    zelFilterWeightedSum_8u(p.src, p.src_step, p.dst, p.dst_step, p.size, window);
}
void run(const Planes<int16_t>& p, const ZelTapPairs& window) {
    zelFilterWeightedSum_16s(p.src, p.src_step, p.dst, p.dst_step, p.size, window);
}

// Filters with the vectors of the processor where 16 bits hold every tap, and single precision every sum, so
// that the order of the additions doesn't count; otherwise(window) does the rest.
template <class Sample, class Otherwise>
ZelStatus convolve(const Planes<Sample>& planes, const Kernel& kernel, const Otherwise& otherwise) {
    constexpr bool is_8_bit = sizeof(Sample) == 1;
    const Window<int32_t> window(kernel.taps, kernel.size, kernel.anchor, planes.src_step, sizeof(Sample));
    if (!window.taps) return zelStsMemAllocErr;

    int64_t weight = 0, largest = 0;
    for (const auto& tap : window) {
        weight += std::abs(int64_t{tap.value});
        largest = std::max(largest, std::abs(int64_t{tap.value}));
    }
    constexpr int64_t most = (1 << 24) / (is_8_bit ? 255 : 32768);
    if (weight > most || largest > INT16_MAX || (!is_8_bit && !kernel.by_power_of_two()))
        return otherwise(window);

    const std::unique_ptr<ZelTapPair[]> pairs(new (std::nothrow) ZelTapPair[window.count / 2 + 1]);
    if (!pairs) return zelStsMemAllocErr;
    int64_t count = 0;
    for (const auto& [offset, value] : window) {
        if (!value) continue;
        ZelTapPair& pair = pairs[count / 2];
        if (count++ % 2 == 0)
            pair = {offset, offset, value & 0xFFFF};   // an odd last tap has itself beside it, times 0
        else
            pair = {pair.first, offset, pair.taps | static_cast<int32_t>(uint32_t(value) << 16)};
    }
    run(planes, {pairs.get(), (count + 1) / 2, kernel.reciprocal()});
    return zelStsNoErr;
}

template <class Sample> ZelStatus convolve(const Planes<Sample>& planes, const Kernel& kernel) {
    return convolve(planes, kernel, [&](const Window<int32_t>& window) {
        const bool exact = sizeof(Sample) > 1 || kernel.by_power_of_two();
        for_each_sample(planes, [&](const Sample* at) {
            const int64_t sum = window.sum<int64_t>(at);
            if (!exact) return to_sample<Sample>(static_cast<float>(sum) * kernel.reciprocal());
            return quotient<Sample>(sum, kernel.divisor);
        });
        return zelStsNoErr;
    });
}

template <class Sample> ZelStatus filter(const Planes<Sample>& planes, const Kernel& kernel) {
    const ZelStatus wrong = check(planes, kernel.taps, kernel.size, kernel.divisor);
    return wrong ? wrong : convolve(planes, kernel);
}

ZelStatus filter_line(const Planes<int16_t>& planes, const Kernel& kernel, Direction direction) {
    if (!kernel.taps) return zelStsNullPtrErr;
    if (kernel.size.width < 1 || kernel.size.height < 1) return zelStsSizeErr;
    if (!kernel.divisor) return zelStsDivisorErr;
    if (const ZelStatus wrong = check(planes, kernel.taps, kernel.size)) return wrong;
    return convolve(planes, kernel, [&](const Window<int32_t>& window) {
        const Window<float> line(window.count);
        if (!line.taps) return zelStsMemAllocErr;
        std::transform(window.begin(), window.end(), line.begin(), [&](const Tap<int32_t>& tap) {
            const float share = zelDispatchLevel == zelCpuLevelPortable
                                    ? static_cast<float>(tap.value * (1.0 / kernel.divisor))
                                    : static_cast<float>(tap.value) * kernel.reciprocal();
            return Tap<float>{tap.offset, share};
        });
        for_each_sample(
            planes, [&](const int16_t* at) { return to_sample<int16_t>(sum_in_order(line, direction, at)); });
        return zelStsNoErr;
    });
}

ZelStatus filter_sobel(const Planes<int16_t>& planes, const int32_t (&kernel)[9]) {
    if (!planes.src || !planes.dst) return zelStsNullPtrErr;
    if (planes.size.width < 1 || planes.size.height < 1) return zelStsSizeErr;
    if (planes.src_step < 1 || planes.dst_step < 1) return zelStsStepErr;
    return convolve(planes, {kernel, {3, 3}, {1, 1}, 1});
}
}

ZelStatus zelImgFilterRow_8u_c1(const uint8_t* src, int src_step, uint8_t* dst, int dst_step, ZelSize roi,
                                const int32_t* kernel, int kernel_size, int anchor, int divisor) {
    return filter<uint8_t>({src, src_step, dst, dst_step, roi},
                           {kernel, {kernel_size, 1}, {anchor, 0}, divisor});
}
ZelStatus zelImgFilterColumn_8u_c1(const uint8_t* src, int src_step, uint8_t* dst, int dst_step, ZelSize roi,
                                   const int32_t* kernel, int kernel_size, int anchor, int divisor) {
    return filter<uint8_t>({src, src_step, dst, dst_step, roi},
                           {kernel, {1, kernel_size}, {0, anchor}, divisor});
}
ZelStatus zelImgFilter2D_8u_c1(const uint8_t* src, int src_step, uint8_t* dst, int dst_step, ZelSize roi,
                               const int32_t* kernel, ZelSize kernel_size, ZelPoint anchor, int divisor) {
    return filter<uint8_t>({src, src_step, dst, dst_step, roi}, {kernel, kernel_size, anchor, divisor});
}
ZelStatus zelImgFilter2D_16s_c1(const int16_t* src, int src_step, int16_t* dst, int dst_step, ZelSize roi,
                                const int32_t* kernel, ZelSize kernel_size, ZelPoint anchor, int divisor) {
    return filter<int16_t>({src, src_step, dst, dst_step, roi}, {kernel, kernel_size, anchor, divisor});
}

ZelStatus zelImgFilterRow_16s_c1(const int16_t* src, int src_step, int16_t* dst, int dst_step, ZelSize roi,
                                 const int32_t* kernel, int kernel_size, int anchor, int divisor) {
    return filter_line({src, src_step, dst, dst_step, roi}, {kernel, {kernel_size, 1}, {anchor, 0}, divisor},
                       Direction::row);
}
ZelStatus zelImgFilterColumn_16s_c1(const int16_t* src, int src_step, int16_t* dst, int dst_step, ZelSize roi,
                                    const int32_t* kernel, int kernel_size, int anchor, int divisor) {
    return filter_line({src, src_step, dst, dst_step, roi}, {kernel, {1, kernel_size}, {0, anchor}, divisor},
                       Direction::column);
}

ZelStatus zelImgFilterSobelX_16s_c1(const int16_t* src, int src_step, int16_t* dst, int dst_step,
                                    ZelSize roi) {
    return filter_sobel({src, src_step, dst, dst_step, roi}, {-1, 0, 1, -2, 0, 2, -1, 0, 1});
}
ZelStatus zelImgFilterSobelY_16s_c1(const int16_t* src, int src_step, int16_t* dst, int dst_step,
                                    ZelSize roi) {
    return filter_sobel({src, src_step, dst, dst_step, roi}, {1, 2, 1, 0, 0, 0, -1, -2, -1});
}
