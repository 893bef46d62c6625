#include "pipelines/vhdr/tone_mapping.clh"

kernel void tones_mapped(global const uint16_t* red, DevicePlane red_plane, global const uint16_t* green,
                         DevicePlane green_plane, global const uint16_t* blue, DevicePlane blue_plane,
                         constant ToneCurves* curves, global uint16_t* luma, DevicePlane luma_plane,
                         global uint16_t* u, DevicePlane u_plane, global uint16_t* v, DevicePlane v_plane) {
    map_tones(red, green, blue, red_plane, curves, luma, luma_plane, u, u_plane, v, v_plane,
              get_global_id(0) * samples_at_once, get_global_id(1));
}
