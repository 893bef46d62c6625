#include "engines/registration/register.h"

#include <algorithm>
#include <cmath>

#include "core/error.h"
#include "core/image.h"
#include "engines/registration/fit.h"
#include "platform/parallel.h"
#include "zel/image/copy_convert/operations.h"
#include "zel/warp/operations.h"

Pyramid reference_pyramid(Plane<const uint8_t> luma) {
    const int deepest = static_cast<int>(std::ceil(std::log2(luma.width / 64.0)));
    return Pyramid(luma, std::clamp(deepest, 1, 4));
}

GlobalMotion ko_qv_global_me(const Pyramid& reference, Plane<const uint8_t> frame) {
    const std::optional<Motion> motion = ko_qv_fit_model(reference, Pyramid(frame, reference.levels()));
    if (!motion) return {no_motion, true};
    return {*motion, ko_qv_warp_exceeds_envelope(frame.size(), *motion)};
}

namespace {
// A plane with its edges repeated on all sides
struct Padded {
    Padded(Plane<const uint8_t> src, int margin_x, int margin_y)
        : image({src.width + 2 * margin_x, src.height + 2 * margin_y}),
          origin{double(margin_x), double(margin_y)} {
        check(zelImgCopyReplicateBorder_8u_c1(src.data, src.stride, src.size(), image->data, image->stride,
                                              image->size(), margin_y, margin_x));
    }
    Image<uint8_t> image;
    zel::Point origin;   // of the picture
};

void warp(const Padded& src, const Motion& motion, Plane<uint8_t> dst) {
    const Motion from_padded = moved_origin(motion, {0, 0}, src.origin);
    double coefficients[3][3];
    std::copy_n(from_padded.c, 9, &coefficients[0][0]);
    constexpr int band = 32;
    parallel_for((dst.height + band - 1) / band, [&](int i) {
        const ZelRect rows{0, i * band, dst.width, std::min(band, dst.height - i * band)};
        check(zelImgWarpPerspective_8u_c1(src.image->data, src.image->size(), src.image->stride,
                                          {0, 0, src.image->width, src.image->height}, dst.data, dst.stride,
                                          rows, coefficients, zelInterLinear));
    });
}

Image<uint8_t> channel_of(Plane<const uint8_t> chroma, int channel) {
    Image<uint8_t> plane({chroma.width / 2, chroma.height});
    for (int y = 0; y < chroma.height; ++y)
        for (int x = 0; x < plane->width; ++x) plane->row(y)[x] = chroma.row(y)[2 * x + channel];
    return plane;
}
void set_channel(Plane<const uint8_t> plane, Plane<uint8_t> chroma, int channel) {
    for (int y = 0; y < chroma.height; ++y)
        for (int x = 0; x < plane.width; ++x) chroma.row(y)[2 * x + channel] = plane.row(y)[x];
}
}

void ko_qv_warp_host(Nv12<const uint8_t> src, const Motion& motion, Nv12<uint8_t> dst) {
    const Envelope envelope(src.luma.size());
    const int margin_x = 2 * static_cast<int>(envelope.x) + 8,
              margin_y = 2 * static_cast<int>(envelope.y) + 8;
    parallel_for(3, [&](int channel) {
        if (channel == 0) return warp(Padded(src.luma, margin_x, margin_y), motion, dst.luma);
        const Image<uint8_t> colour = channel_of(src.chroma, channel - 1), warped(colour->size());
        warp(Padded(colour, margin_x / 2, margin_y / 2), at_half_size(motion), warped);
        set_channel(warped, dst.chroma, channel - 1);
    });
}

bool put_onto(const Pyramid& reference, Nv12<const uint8_t> frame, Nv12<uint8_t> dst) {
    const GlobalMotion found = ko_qv_global_me(reference, frame.luma);
    if (!found.exceeds_envelope) ko_qv_warp_host(frame, found.motion, dst);
    return !found.exceeds_envelope;
}

std::vector<bool> ko_qv_image_registration(std::span<const Nv12<uint8_t>> frames, int base) {
    require(frames.size() >= 1 && frames.size() <= 10, "A burst has 1 to 10 frames.");
    require(base >= 0 && base < int(frames.size()), "The base frame is not one of the burst.");
    const Pyramid reference = reference_pyramid(frames[base].luma);
    std::vector<uint8_t> too_far(frames.size());
    parallel_for(static_cast<int>(frames.size()),
                 [&](int i) { too_far[i] = i != base && !put_onto(reference, frames[i], frames[i]); });
    return {too_far.begin(), too_far.end()};
}
