// How the frames of an exposure bracket moved. They differ in brightness, so they are made to look alike
// first.
#pragma once
#include "core/histogram.h"
#include "engines/registration/align.h"

struct CountedLuma {
    Plane<const uint8_t> luma;
    const Histogram& histogram;   // of this frame, or of a smaller one that shows the same
};
// Whether it is so all over, and shows nothing
bool is_white(const Histogram& frame);

// `evened` is working memory: room for both at full size.
GlobalMotion fit_exposure(const CountedLuma& reference, const CountedLuma& frame,
                          const std::array<Image<uint8_t>, 2>& evened);

// The steps of it, for targets that make the pyramids themselves. `even_tones` returns a table for each
// exposure, from its levels to equalised ones (histogram equalisation).
std::array<std::array<uint8_t, 256>, 2> even_tones(const Histogram& reference, const Histogram& frame);
std::optional<Motion> fit_evened(const Pyramid& reference, const Pyramid& frame);
