#include "core/opencl/host_and_device.clh"

kernel void halve(PLANE_ARGUMENTS(const uint16_t, from), PLANE_ARGUMENTS(uint16_t, to)) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    const int end = min(first + samples_at_once, to_plane.width);
    for (int x = first; x < end; ++x) to[place(to_plane, x, y)] = from[place(from_plane, x, y)] / 2;
}

constant sampler_t nearest = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST;

kernel void twice(read_only image2d_t from, write_only image2d_t to) {
    const int2 at = {get_global_id(0), get_global_id(1)};
    write_imagef(to, at, 2 * read_imagef(from, nearest, at));
}
