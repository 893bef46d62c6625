#include "engines/merge/video_merge.clh"

kernel void warped(global const uint16_t* from, DevicePlane plane, VideoShift shift, global uint16_t* to,
                   DevicePlane moved) {
    const ConstSamples source = {from, plane};
    const MutableSamples destination = {to, moved};
    warp(source, shift, destination, get_global_id(0) * samples_at_once, get_global_id(1));
}

// These have a work item for each sample of the map, or of the count.
kernel void ghosts_found(NV12_ARGUMENTS(const uint16_t, short_one), VideoShift shift,
                         NV12_ARGUMENTS(const uint16_t, long_one), MergeLimits limits, global uint16_t* found,
                         DevicePlane pairs) {
    const VideoExposure dark = NV12(short_one), bright = NV12(long_one);
    const MutableSamples to = {found, pairs};
    find_ghosts(dark, shift, bright, limits, to, get_global_id(0), get_global_id(1));
}
kernel void ghosts_counted(global const uint16_t* found, DevicePlane pairs, global uint16_t* moved,
                           DevicePlane one) {
    const ConstSamples from = {found, pairs};
    moved[one.offset] = white_moved(from);
}
kernel void ghosts_grown(global const uint16_t* found, DevicePlane pairs, global const uint16_t* moved,
                         DevicePlane one, global uint16_t* ghosts, DevicePlane map) {
    const ConstSamples from = {found, pairs};
    const MutableSamples to = {ghosts, map};
    grow(from, moved[one.offset], to, get_global_id(0), get_global_id(1));
}

kernel void merged(NV12_ARGUMENTS(const uint16_t, short_one), NV12_ARGUMENTS(const uint16_t, long_one),
                   global const uint16_t* ghosts, DevicePlane map, MergeLimits limits, VideoShift shift,
                   global uint16_t* red, DevicePlane red_plane, global uint16_t* green,
                   DevicePlane green_plane, global uint16_t* blue, DevicePlane blue_plane) {
    const AlignedPair pair = {NV12(short_one), NV12(long_one), {ghosts, map}, limits, shift};
    const MutableSamples colours[] = {{red, red_plane}, {green, green_plane}, {blue, blue_plane}};
    show_merged(pair, colours, get_global_id(0) * samples_at_once, get_global_id(1));
}
