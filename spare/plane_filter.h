// Small kernels on planes, and the blend of two planes.
#pragma once
#include <vector>

#include "spare/roi.h"

struct Kernel {
    std::vector<int32_t> taps;   // row by row
    int width, height;
    int anchor_x, anchor_y;   // the tap that lies over the sample
    int shift;                // the sum is divided by 2^shift, rounded to the nearest number, halves to even
};

// Sums of the samples under the kernel. The source has its border in memory.
void ko_qv_plane_filter_pass(Plane<const uint16_t> src, Plane<uint16_t> dst, const Kernel& kernel);
void ko_qv_filter_plane_bordered(Plane<const uint8_t> src, Plane<uint8_t> dst, const Kernel& kernel,
                                 Border border);

// `blended` (core/rounding.clh) for planes, by weights with 7 or 8 bits. dst may be a or b.
template <int shift> void ko_qv_parallel_plane_loop(Plane<const uint8_t> a, Plane<const uint8_t> b,
                                                    Plane<const uint8_t> weight, Plane<uint8_t> dst);
