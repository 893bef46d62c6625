#include "engines/merge/video_merge.clh"

kernel void warped(PLANE_ARGUMENTS(const uint16_t, from), VideoShift shift, PLANE_ARGUMENTS(uint16_t, to)) {
    const ConstSamples source = PLANE(from);
    const MutableSamples destination = PLANE(to);
    warp(source, shift, destination, get_global_id(0) * samples_at_once, get_global_id(1));
}

kernel void moved_found(NV12_ARGUMENTS(const uint16_t, short_one), VideoShift shift,
                        NV12_ARGUMENTS(const uint16_t, long_one), MergeLimits limits,
                        PLANE_ARGUMENTS(uint16_t, found), global int* white_blocks) {
    // A group adds up its blocks first: if each work item added to `white_blocks`, all would wait in line.
    local int of_group;
    const VideoExposure dark = NV12(short_one), bright = NV12(long_one);
    const MutableSamples to = PLANE(found);
    const int white =
        find_moved(dark, shift, bright, limits, to, get_global_id(0) * samples_at_once, get_global_id(1));
    if (get_local_id(0) == 0) of_group = 0;
    barrier(CLK_LOCAL_MEM_FENCE);
    if (white) atomic_add(&of_group, white);
    barrier(CLK_LOCAL_MEM_FENCE);
    if (get_local_id(0) == 0 && of_group) atomic_add(white_blocks, of_group);
}
// A single work item
kernel void pairs_counted(PLANE_ARGUMENTS(const uint16_t, found), global int* white_blocks,
                          global int* left) {
    *left = pairs_left(found_plane, *white_blocks, *left);
    *white_blocks = 0;
}

kernel void tones_mapped(NV12_ARGUMENTS(const uint16_t, short_one), NV12_ARGUMENTS(const uint16_t, long_one),
                         PLANE_ARGUMENTS(const uint16_t, found), global const int* left, MergeLimits limits,
                         VideoShift shift, constant ToneCurves* curves, PLANE_ARGUMENTS(uint16_t, luma),
                         PLANE_ARGUMENTS(uint16_t, u), PLANE_ARGUMENTS(uint16_t, v)) {
    const AlignedPair pair = {NV12(short_one), NV12(long_one), PLANE(found), *left, limits, shift};
    const MappedPicture picture = {PLANE(luma), PLANE(u), PLANE(v)};
    merge_and_map_tones(pair, curves, picture, get_global_id(0) * samples_at_once, get_global_id(1));
}
kernel void merged(NV12_ARGUMENTS(const uint16_t, short_one), NV12_ARGUMENTS(const uint16_t, long_one),
                   PLANE_ARGUMENTS(const uint16_t, found), global const int* left, MergeLimits limits,
                   VideoShift shift, PLANE_ARGUMENTS(uint16_t, red), PLANE_ARGUMENTS(uint16_t, green),
                   PLANE_ARGUMENTS(uint16_t, blue)) {
    const AlignedPair pair = {NV12(short_one), NV12(long_one), PLANE(found), *left, limits, shift};
    const MutableSamples colours[] = {PLANE(red), PLANE(green), PLANE(blue)};
    show_merged(pair, colours, get_global_id(0) * samples_at_once, get_global_id(1));
}
