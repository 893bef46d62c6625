// What each level of a picture's pyramid adds to the smaller one. All levels lie in one frame, and levels are
// smoothed with 3 taps (1 2 1, odd sides are rounded down) or 5 (1 4 6 4 1, they are rounded up).
#pragma once
#include "engines/registration/pyramid.h"

struct PyramidShape {
    int levels, taps;
};
ZelSize packed_size(ZelSize picture, PyramidShape shape);

void ko_qv_build_gaussian_pyramid(Plane<const uint8_t> picture, PyramidShape shape, Plane<uint8_t> frame);

// Four times the samples: 4 * level - expanded(4 * next level), and 4 * level for the last one
void ko_qv_build_laplacian_pyramid(Plane<const uint8_t> picture, PyramidShape shape, Plane<int16_t> frame);
// Multiplies all levels before `end` but the last one by 1 + amount / 16.
void ko_qv_sharpening_apply(Plane<int16_t> frame, ZelSize picture, PyramidShape shape, int end, int amount);
// Puts the picture together again. `least` holds lower limits for all levels.
void ko_qv_reconstruct_laplacian_pyramid(Plane<const int16_t> frame, PyramidShape shape,
                                         Plane<uint8_t> picture, const Plane<const uint8_t>* least = nullptr);

// a where the weight is 255 and b where it is 0. Coarse structures blend over a wider range than fine ones.
void pyramid_blend_8u_p1(Plane<const uint8_t> a, Plane<const uint8_t> b, Plane<const uint8_t> weight,
                         PyramidShape shape, Plane<uint8_t> out);
