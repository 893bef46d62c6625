#include "engines/enhance/tone_mapping.clh"

kernel void tones_mapped(NV12_ARGUMENTS(const uint16_t, short_one), NV12_ARGUMENTS(const uint16_t, long_one),
                         global const uint16_t* ghosts, DevicePlane map, MergeLimits limits, VideoShift shift,
                         constant ToneCurves* curves, global uint16_t* luma, DevicePlane luma_plane,
                         global uint16_t* u, DevicePlane u_plane, global uint16_t* v, DevicePlane v_plane) {
    const AlignedPair pair = {NV12(short_one), NV12(long_one), {ghosts, map}, limits, shift};
    const MappedPicture picture = {{luma, luma_plane}, {u, u_plane}, {v, v_plane}};
    merge_and_map_tones(pair, curves, picture, get_global_id(0) * samples_at_once, get_global_id(1));
}
