#include "spare/plane_filter.h"

#include "core/error.h"
#include "core/numbers.h"
#include "core/rounding.clh"
#include "platform/parallel.h"
#include "zel/filter/operations.h"

void ko_qv_plane_filter_pass(Plane<const uint16_t> src, Plane<uint16_t> dst, const Kernel& k) {
    std::vector<int64_t> sums(dst.width);
    for (int y = 0; y < dst.height; ++y) {
        std::fill(sums.begin(), sums.end(), 0);
        for (int tap = 0; tap < k.width * k.height; ++tap) {
            const int64_t weight = k.taps[tap];
            const uint16_t* const from = src.row(y + tap / k.width - k.anchor_y) + tap % k.width - k.anchor_x;
            for (int x = 0; x < dst.width; ++x) sums[x] += weight * from[x];
        }
        for (int x = 0; x < dst.width; ++x)
            dst.row(y)[x] = static_cast<uint16_t>(
                std::clamp<int64_t>(ko_qv_round_shift(sums[x], k.shift), 0, UINT16_MAX));
    }
}

void ko_qv_filter_plane_bordered(Plane<const uint8_t> src, Plane<uint8_t> dst, const Kernel& k,
                                 Border border) {
    const Image<uint8_t> bordered = ko_qv_get_roi<uint8_t>(
        src, {-k.anchor_x, -k.anchor_y, src.width + k.width - 1, src.height + k.height - 1}, border);
    const std::vector<int32_t> turned(k.taps.rbegin(), k.taps.rend());   // the operation turns it back
    check(zelImgFilter2D_8u_c1(bordered->row(k.anchor_y) + k.anchor_x, bordered->stride, dst.data, dst.stride,
                               dst.size(), turned.data(), {k.width, k.height},
                               {k.width - 1 - k.anchor_x, k.height - 1 - k.anchor_y}, 1 << k.shift));
}

template <int shift>
static void blend_row(const uint8_t* a, const uint8_t* b, const uint8_t* weight, uint8_t* dst, int width) {
#pragma GCC ivdep   // planes are the same or apart, never shifted
    for (int x = 0; x < width; ++x) dst[x] = blended(a[x], b[x], weight[x], shift);
}

template <int shift> void ko_qv_parallel_plane_loop(Plane<const uint8_t> a, Plane<const uint8_t> b,
                                                    Plane<const uint8_t> weight, Plane<uint8_t> dst) {
    parallel_for(dst.height,
                 [&](int y) { blend_row<shift>(a.row(y), b.row(y), weight.row(y), dst.row(y), dst.width); });
}
template void ko_qv_parallel_plane_loop<7>(Plane<const uint8_t>, Plane<const uint8_t>, Plane<const uint8_t>,
                                           Plane<uint8_t>);
template void ko_qv_parallel_plane_loop<8>(Plane<const uint8_t>, Plane<const uint8_t>, Plane<const uint8_t>,
                                           Plane<uint8_t>);
