#include "engines/enhance/denoise_chroma.clh"

kernel void reduce_luma(global const uint8_t* from, DevicePlane source, global float* to, DevicePlane small) {
    const int first = get_global_id(0) * samples_at_once;
    if (first < small.width - 2 * chroma_radius) reduce(from, source, 4, first, get_global_id(1), to, small);
}
kernel void reduce_chroma(global const uint8_t* from, DevicePlane source, global float* to,
                          DevicePlane small) {
    const int first = get_global_id(0) * samples_at_once;
    if (first < small.width - 2 * chroma_radius)   // below luma
        reduce(from, source, 2, first, get_global_id(1), to + small.height / 3 * small.stride, small);
}

kernel void smooth_chroma(global const float* planes, DevicePlane small, global const float* variance,
                          DevicePlane blocks, DenoiseChromaStrengths strengths, global float* to,
                          DevicePlane smoothed) {
    const int first = get_global_id(0) * samples_at_once;
    if (first < smoothed.width)
        smooth(planes, small, variance, blocks, strengths, first, get_global_id(1), to, smoothed);
}

kernel void enlarge_chroma(global const float* planes, DevicePlane small, global uint8_t* to,
                           DevicePlane destination) {
    const int first = get_global_id(0) * samples_at_once;
    if (first < small.width) enlarge(planes, small, first, get_global_id(1), to, destination);
}
