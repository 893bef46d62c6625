#include "engines/registration/video_pyramid.clh"

kernel void frame_halved(global const uint16_t* luma, DevicePlane plane, float brightness, global uint8_t* to,
                         DevicePlane smaller) {
    const ConstSamples from = {luma, plane};
    halve_frame(from, brightness, to, smaller, get_global_id(0) * samples_at_once, get_global_id(1));
}
kernel void level_halved(global const uint8_t* level, DevicePlane plane, global uint8_t* to,
                         DevicePlane smaller) {
    halve_level(level, plane, to, smaller, get_global_id(0) * samples_at_once, get_global_id(1));
}
