// How the frames of a bracket moved, which differ in brightness.
#pragma once
#include "core/histogram.h"
#include "engines/registration/align.h"

struct Exposure {
    Plane<const uint8_t> luma;
    const Histogram& histogram;   // of this frame, or of a smaller one that shows the same
};
GlobalMotion fit_exposure(const Exposure& reference, const Exposure& frame);
