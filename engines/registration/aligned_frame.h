// A frame of a burst, on top of the first one
#pragma once
#include "core/view.h"

struct AlignedFrame : Frame {
    AlignedFrame(const Frame& frame, bool is_warped = false) : Frame(frame), is_warped(is_warped) {}

    // Warps round down, so that samples stand for half a level more on average: without it, pictures get
    // darker and greener, and flat areas seem to have changed.
    bool is_warped;
};
