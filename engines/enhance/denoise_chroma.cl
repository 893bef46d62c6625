#include "engines/enhance/denoise_chroma.clh"

// `small` has the planes of Y, U and V below each other.
kernel void reduce_luma(PLANE_ARGUMENTS(const uint8_t, luma), PLANE_ARGUMENTS(float, small)) {
    const int first = get_global_id(0) * samples_at_once;
    if (first < small_plane.width - 2 * chroma_radius)
        reduce(luma, luma_plane, 4, first, get_global_id(1), small, small_plane);
}
kernel void reduce_chroma(PLANE_ARGUMENTS(const uint8_t, chroma), PLANE_ARGUMENTS(float, small)) {
    const int first = get_global_id(0) * samples_at_once;
    global float* const below_luma = small + small_plane.height / 3 * small_plane.stride;
    if (first < small_plane.width - 2 * chroma_radius)
        reduce(chroma, chroma_plane, 2, first, get_global_id(1), below_luma, small_plane);
}

kernel void smooth_chroma(PLANE_ARGUMENTS(const float, small), PLANE_ARGUMENTS(const float, variance),
                          DenoiseChromaStrengths strengths, PLANE_ARGUMENTS(float, smoothed)) {
    const int first = get_global_id(0) * samples_at_once;
    if (first < smoothed_plane.width)
        smooth(small, small_plane, variance, variance_plane, strengths, first, get_global_id(1), smoothed,
               smoothed_plane);
}

kernel void enlarge_chroma(PLANE_ARGUMENTS(const float, small), PLANE_ARGUMENTS(uint8_t, chroma)) {
    const int first = get_global_id(0) * samples_at_once;
    if (first < small_plane.width) enlarge(small, small_plane, first, get_global_id(1), chroma, chroma_plane);
}
