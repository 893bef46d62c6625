// Puts hand-held frames on top of each other.
#pragma once
#include <span>
#include <vector>

#include "core/view.h"
#include "engines/registration/motion.h"
#include "engines/registration/pyramid.h"

// The motion of a frame against the reference, from their luma. `exceeds_envelope` where it can't be trusted;
// it is no motion where nothing was found.
struct GlobalMotion {
    Motion motion;
    bool exceeds_envelope;
};
Pyramid reference_pyramid(Plane<const uint8_t> luma);
GlobalMotion ko_qv_global_me(const Pyramid& reference, Plane<const uint8_t> frame);

// Writes `dst` as the reference would show it. What the frame doesn't show repeats its edges.
void ko_qv_warp_host(Nv12<const uint8_t> src, const Motion& motion, Nv12<uint8_t> dst);

// Both at once, for one frame; false, and nothing written, where it moved too far.
bool put_onto(const Pyramid& reference, Nv12<const uint8_t> frame, Nv12<uint8_t> dst);

// Warps all frames but the base onto the base, in place. Flags those that moved too far, which stay as they
// are.
std::vector<bool> ko_qv_image_registration(std::span<const Nv12<uint8_t>> frames, int base);
