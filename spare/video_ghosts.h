// Tells what moved between the two exposures of a video's pair by their brightness alone: the long one is
// bright where the short one is dark. The pipeline compares the two instead, and needs no settings for it.
#pragma once
#include "core/image.h"

// Levels of the long exposure, of 255
struct VideoGhostTuning {
    uint8_t mrg_dg_sens = 123;       // the short exposure may be dark below this ...
    uint8_t mrg_dg_softness = 123;   // ... and is for certain where it is so much darker
    uint8_t mrg_dg_excl_thr = 123;   // the long one is bright above this
};

// From 0 to 65535, where something moved for certain. The exposures are red, green and blue, and of one even
// size; the long one had `ratio` times the light.
using VideoColours = std::array<Plane<const uint16_t>, 3>;
Image<uint16_t> calculate_ghost_map_cpu(const VideoColours& short_one, const VideoColours& long_one,
                                        const VideoGhostTuning& tuning, float ratio);
