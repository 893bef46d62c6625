// How a frame moved against its reference.
#pragma once
#include <algorithm>

#include "zel/warp/geometry.h"

// Takes a point of the reference to where the other frame shows it.
using Motion = zel::Transform;
inline constexpr Motion no_motion{{1, 0, 0, 0, 1, 0, 0, 0, 1}};
inline bool ko_qv_motion_matrix_is_identity(const Motion& m) { return std::equal(m.c, m.c + 9, no_motion.c); }

// The motion between planes whose pictures begin at `from` and `to` instead of 0, 0.
Motion moved_origin(const Motion& motion, zel::Point from, zel::Point to);
// The motion of the same picture at another size, such as a postview's or that of chroma.
Motion at_scale(const Motion& motion, double x, double y);
inline Motion at_half_size(const Motion& motion) { return at_scale(motion, 0.5, 0.5); }

// How far a corner may move: 3.9 % of each side. Frames of the image-processing unit are padded by that much.
struct Envelope {
    float x, y;
    explicit Envelope(ZelSize frame);
};
// Whether a motion takes a corner of a picture further than `margin`, or has entries that are no numbers.
bool exceeds(const Envelope& margin, ZelSize picture, const Motion& motion);
// Frames below 77 lines exceed theirs even at rest.
inline bool ko_qv_warp_exceeds_envelope(ZelSize frame, const Motion& motion) {
    return exceeds(Envelope(frame), frame, motion);
}

// The frame of the image-processing unit, which works on blocks of 128x64 pixels: the picture lies in it at
// `margin`.
struct PaddedFrame {
    ZelSize size;
    ZelPoint margin;
};
PaddedFrame ko_qv_warp_envelope_size(ZelSize frame);
