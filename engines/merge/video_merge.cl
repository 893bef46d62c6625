#include "engines/merge/video_merge.clh"

kernel void warped(PLANE_ARGUMENTS(const uint16_t, from), VideoShift shift, PLANE_ARGUMENTS(uint16_t, to)) {
    const ConstSamples source = PLANE(from);
    const MutableSamples destination = PLANE(to);
    warp(source, shift, destination, get_global_id(0) * samples_at_once, get_global_id(1));
}

static inline int sum_of_group(local int* sum, int own) {
    if (get_local_id(0) == 0) *sum = 0;
    barrier(CLK_LOCAL_MEM_FENCE);
    atomic_add(sum, own);
    barrier(CLK_LOCAL_MEM_FENCE);
    return *sum;
}

// A group for each sample of the map
kernel void moved_found(NV12_ARGUMENTS(const uint16_t, short_one), VideoShift shift,
                        NV12_ARGUMENTS(const uint16_t, long_one), MergeLimits limits,
                        PLANE_ARGUMENTS(uint16_t, found)) {
    local int all, white;
    const VideoExposure dark = NV12(short_one), bright = NV12(long_one);
    const MutableSamples to = PLANE(found);
    const int column = get_group_id(0), row = get_group_id(1);
    const int step = get_local_size(0) * samples_at_once;
    Moved own = {0, 0};
    for (int i = get_local_id(0) * samples_at_once; i < ghost_blocks; i += step) {
        const Moved part =
            find_moved(dark, shift, bright, limits, column * ghost_blocks + i, row * ghost_rows);
        own.all += part.all;
        own.white += part.white;
    }
    const Moved moved = {sum_of_group(&all, own.all), sum_of_group(&white, own.white)};
    if (get_local_id(0) == 0) store_moved(moved, to, column, row);
}
// A single group
kernel void ghosts_counted(PLANE_ARGUMENTS(const uint16_t, found), global int* left) {
    local int sum;
    const ConstSamples from = PLANE(found);
    const int moved = sum_of_group(&sum, white_moved(from, get_local_id(0), get_local_size(0)));
    if (get_local_id(0) == 0) *left = pairs_left(moved, *left);
}
// A work item for each sample of the map
kernel void ghosts_grown(PLANE_ARGUMENTS(const uint16_t, found), global const int* left,
                         PLANE_ARGUMENTS(uint16_t, ghosts)) {
    const ConstSamples from = PLANE(found);
    const MutableSamples to = PLANE(ghosts);
    grow(from, *left, to, get_global_id(0), get_global_id(1));
}

kernel void merged(NV12_ARGUMENTS(const uint16_t, short_one), NV12_ARGUMENTS(const uint16_t, long_one),
                   PLANE_ARGUMENTS(const uint16_t, ghosts), MergeLimits limits, VideoShift shift,
                   PLANE_ARGUMENTS(uint16_t, red), PLANE_ARGUMENTS(uint16_t, green),
                   PLANE_ARGUMENTS(uint16_t, blue)) {
    const AlignedPair pair = {NV12(short_one), NV12(long_one), PLANE(ghosts), limits, shift};
    const MutableSamples colours[] = {PLANE(red), PLANE(green), PLANE(blue)};
    show_merged(pair, colours, get_global_id(0) * samples_at_once, get_global_id(1));
}
