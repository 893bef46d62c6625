// Shows frames as their reference would.
#pragma once
#include <array>

#include "core/view.h"
#include "engines/registration/motion.h"

// One plane. What the source doesn't show isn't written; to show more, it may have a margin, so that its
// picture begins at `origin`.
void ko_qv_warp_plane_parallel(Plane<const uint8_t> src, const Motion& motion, Plane<uint8_t> dst,
                               ZelPoint origin = {0, 0});

// The samples of one kind, `step` apart
template <class Sample> struct Samples : Plane<Sample> {
    int step = 1;
    operator Samples<const Sample>() const { return {*this, step}; }
};
// Luma, and colours of full or half size. In NV12 U and V take turns.
template <class Sample> using Yuv = std::array<Samples<Sample>, 3>;
template <class Sample> Yuv<Sample> yuv_of(const Nv12<Sample>& frame) {
    const auto [data, width, height, stride] = frame.chroma;
    return {
        {{frame.luma}, {{data, width / 2, height, stride}, 2}, {{data + 1, width / 2, height, stride}, 2}}};
}

// Whole frames, also in place. What the source doesn't show repeats its edges. Nothing is written if memory
// runs out.
void ko_qv_warp_host(const Yuv<const uint8_t>& src, const Motion& motion, const Yuv<uint8_t>& dst);
void ko_qv_warp_host(Nv12<const uint8_t> src, const Motion& motion, Nv12<uint8_t> dst);
