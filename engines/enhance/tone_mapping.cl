#include "engines/enhance/tone_mapping.clh"

kernel void tones_mapped(global const uint16_t* short_luma, DevicePlane short_luma_plane,
                         global const uint16_t* short_chroma, DevicePlane short_chroma_plane,
                         global const uint16_t* long_luma, DevicePlane long_luma_plane,
                         global const uint16_t* long_chroma, DevicePlane long_chroma_plane,
                         global const uint16_t* ghosts, DevicePlane map, MergeLimits limits,
                         constant ToneCurves* curves, global uint16_t* luma, DevicePlane luma_plane,
                         global uint16_t* u, DevicePlane u_plane, global uint16_t* v, DevicePlane v_plane) {
    const VideoExposure short_one = {short_luma, short_luma_plane, short_chroma, short_chroma_plane},
                        long_one = {long_luma, long_luma_plane, long_chroma, long_chroma_plane};
    merge_and_map_tones(short_one, long_one, ghosts, map, limits, curves, luma, luma_plane, u, u_plane, v,
                        v_plane, get_global_id(0) * samples_at_once, get_global_id(1));
}
