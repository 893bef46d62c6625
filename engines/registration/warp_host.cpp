#include "engines/registration/warp_host.h"

#include <algorithm>
#include <array>

#include "core/convert.h"
#include "core/error.h"
#include "core/image.h"
#include "platform/parallel.h"
#include "zel/image/copy_convert/operations.h"
#include "zel/warp/operations.h"

void ko_qv_warp_plane_parallel(Plane<const uint8_t> src, const Motion& motion, Plane<uint8_t> dst,
                               ZelPoint origin) {
    const Motion from = moved_origin(motion, {0, 0}, {double(origin.x), double(origin.y)});
    double coefficients[3][3];
    std::copy_n(from.c, 9, &coefficients[0][0]);
    const bool affine = from.c[6] == 0 && from.c[7] == 0 && from.c[8] == 1;
    const auto warp = affine ? zelImgWarpAffine_8u_c1 : zelImgWarpPerspective_8u_c1;
    constexpr int band = 32;
    parallel_for_bands(dst.height, band, [&](int begin, int end) {
        const ZelRect rows{0, begin, dst.width, end - begin};
        check(warp(src.data, src.size(), src.stride, {0, 0, src.width, src.height}, dst.data, dst.stride,
                   rows, coefficients, zelInterLinear));
    });
}

namespace {
// What it takes to warp the samples of one kind
struct Work {
    ZelPoint margin;
    Image<uint8_t> padded;     // the source, its edges repeated on all sides
    Image<uint8_t> gathered;   // samples that don't lie side by side: the source's, then the result
};

Work work_for(const Channel<const uint8_t>& src, const Channel<uint8_t>& dst, ZelPoint margin) {
    return {margin, Image<uint8_t>({src.width + 2 * margin.x, src.height + 2 * margin.y}),
            src.step > 1 || dst.step > 1 ? Image<uint8_t>(src.size()) : Image<uint8_t>()};
}

void prepare(const Work& work, const Channel<const uint8_t>& src) {
    Plane<const uint8_t> plane = src;
    if (src.step > 1) {
        copy(src, {work.gathered, 1});
        plane = work.gathered;
    }
    check(zelImgCopyReplicateBorder_8u_c1(plane.data, plane.stride, plane.size(), work.padded->data,
                                          work.padded->stride, work.padded->size(), work.margin.y,
                                          work.margin.x));
}

void finish(const Work& work, const Motion& motion, const Channel<uint8_t>& dst) {
    if (dst.step == 1) return ko_qv_warp_plane_parallel(work.padded, motion, dst, work.margin);
    ko_qv_warp_plane_parallel(work.padded, motion, work.gathered, work.margin);
    copy({work.gathered, 1}, dst);
}
}

void ko_qv_warp_host(const View<const uint8_t>& src, const Motion& motion, const View<uint8_t>& dst) {
    require(src.layout != Layout::grey && src.layout != Layout::yuv422, "Unsupported frame format.");
    const auto from = channels_of(src);
    const auto to = channels_of(dst);
    const Envelope envelope(src.size);
    const int margin_x = 2 * static_cast<int>(envelope.x) + 8,
              margin_y = 2 * static_cast<int>(envelope.y) + 8;
    const auto is_half = [&](int i) { return from[i].width < src.size.width; };
    std::array<Work, 3> work;   // all of it, before a frame that is warped in place changes
    for (int i = 0; i < 3; ++i)
        work[i] = work_for(from[i], to[i],
                           is_half(i) ? ZelPoint{margin_x / 2, margin_y / 2} : ZelPoint{margin_x, margin_y});
    parallel_for(3, [&](int i) { prepare(work[i], from[i]); });
    parallel_for(3, [&](int i) { finish(work[i], is_half(i) ? at_half_size(motion) : motion, to[i]); });
}
