// The weights of the luma fusion as pictures of their own.
#pragma once
#include "core/image.h"
#include "engines/merge/luma_fusion.h"
#include "spare/laplacian_pyramid.h"

// Those of the dark, the middle and the bright exposure, for all levels of their packed pyramids; 8191 is 1.
std::array<Image<uint16_t>, 3> ko_qv_weights_compute(Plane<const uint8_t> dark, Plane<const uint8_t> middle,
                                                     PyramidShape shape, const ExposureWeights& weights);
