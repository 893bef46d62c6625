#include "engines/merge/video_merge.clh"

kernel void warped(global const uint16_t* from, DevicePlane plane, int channels, int right, int below,
                   global uint16_t* to, DevicePlane moved) {
    warp(from, plane, channels, right, below, to, moved, get_global_id(0) * samples_at_once,
         get_global_id(1));
}

kernel void ghosts_found(global const uint16_t* short_luma, DevicePlane short_luma_plane,
                         global const uint16_t* short_chroma, DevicePlane short_chroma_plane,
                         global const uint16_t* long_luma, DevicePlane long_luma_plane,
                         global const uint16_t* long_chroma, DevicePlane long_chroma_plane,
                         MergeLimits limits, global uint16_t* ghosts, DevicePlane map) {
    const VideoExposure short_one = {short_luma, short_luma_plane, short_chroma, short_chroma_plane},
                        long_one = {long_luma, long_luma_plane, long_chroma, long_chroma_plane};
    find_ghosts(short_one, long_one, limits, ghosts, map, get_global_id(0) * samples_at_once,
                get_global_id(1));
}

kernel void ghosts_grown(global const uint16_t* ghosts, DevicePlane map, global uint16_t* grown,
                         DevicePlane same_map) {
    grow(ghosts, grown, map, get_global_id(0) * samples_at_once, get_global_id(1));
}
kernel void ghosts_softened(global const uint16_t* ghosts, DevicePlane map, global uint16_t* soft,
                            DevicePlane same_map) {
    soften(ghosts, soft, map, get_global_id(0) * samples_at_once, get_global_id(1));
}

kernel void merged(global const uint16_t* short_luma, DevicePlane short_luma_plane,
                   global const uint16_t* short_chroma, DevicePlane short_chroma_plane,
                   global const uint16_t* long_luma, DevicePlane long_luma_plane,
                   global const uint16_t* long_chroma, DevicePlane long_chroma_plane,
                   global const uint16_t* ghosts, DevicePlane map, MergeLimits limits, global uint16_t* red,
                   DevicePlane red_plane, global uint16_t* green, DevicePlane green_plane,
                   global uint16_t* blue, DevicePlane blue_plane) {
    const VideoExposure short_one = {short_luma, short_luma_plane, short_chroma, short_chroma_plane},
                        long_one = {long_luma, long_luma_plane, long_chroma, long_chroma_plane};
    show_merged(short_one, long_one, ghosts, map, limits, red, green, blue, red_plane,
                get_global_id(0) * samples_at_once, get_global_id(1));
}
