// Adds images to an image of floats. Nothing calls these so far: plain loops that check no arguments.
#pragma once
#include "zel/core/types.h"

// Rounds after each step. For 8u, 8s, 16u and 32f.
template <class Sample> struct ZelAccumulate {
    static void add(const Sample* src, int src_step, float* dst, int dst_step, ZelSize roi);
    static void add_square(const Sample* src, int src_step, float* dst, int dst_step, ZelSize roi);
    static void add_product(const Sample* src1, int src1_step, const Sample* src2, int src2_step, float* dst,
                            int dst_step, ZelSize roi);
    // dst += (src - dst) * weight
    static void approach(const Sample* src, int src_step, float* dst, int dst_step, ZelSize roi,
                         float weight);
};
