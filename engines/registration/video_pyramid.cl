#include "engines/registration/video_pyramid.clh"

kernel void frame_halved(PLANE_ARGUMENTS(const uint16_t, luma), float brightness,
                         PLANE_ARGUMENTS(uint8_t, smaller)) {
    const ConstSamples from = PLANE(luma);
    halve_frame(from, brightness, smaller, smaller_plane, get_global_id(0) * samples_at_once,
                get_global_id(1));
}
kernel void level_halved(PLANE_ARGUMENTS(const uint8_t, level), PLANE_ARGUMENTS(uint8_t, smaller)) {
    halve_level(level, level_plane, smaller, smaller_plane, get_global_id(0) * samples_at_once,
                get_global_id(1));
}
