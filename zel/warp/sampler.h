// What a warp writes into a pixel: the source around a position, interpolated.
#pragma once
#include "zel/core/operation.h"
#include "zel/warp/channels.h"
#include "zel/warp/geometry.h"

namespace zel {

struct Sampler {
    Channels<const uint8_t> src;
    ZelSize src_size;   // 2 or more for linear interpolation, 4 or more for cubic
    Channels<uint8_t> dst;
    int layout_code;
    Transform to_source;
    bool affine;
    int interpolation;   // zelInterCubicBC: Catmull-Rom

    // Positions outside the source count as its nearest edge.
    void write(int x, int y, int count) const;
};
}

// Cubic interpolation of runs whose samples all lie alike between their neighbours. Of the four by four
// samples that make the first one, `src` points to the upper left; `tap_step` leads to the next column, in
// samples. The offsets are distances from there (8u) or from the sample below and right of it (32f).
void zelImgWarpSampleCubicFixed_8u(const uint8_t* src, int src_step, int tap_step, uint8_t* dst, int count,
                                   double x, double y);
void zelImgWarpSampleCubicFixed_32f(const float* src, int src_step, int tap_step, float* dst, int count,
                                    float x, float y);
// The same with a pointer for each sample. Source offsets are in bytes, those of the destination in samples.
void zelImgWarpSampleCubicFixedPtr_8u(const uint8_t* const* src, int src_step, int src_offset,
                                      uint8_t* const* dst, int dst_offset, int count, double x, double y);
void zelImgWarpSampleCubicFixedPtr_32f(const float* const* src, int src_step, int src_offset,
                                       float* const* dst, int dst_offset, int count, float x, float y);
