#include "core/opencl/host_and_device.clh"

kernel void halve(global const uint16_t* from, DevicePlane source, global uint16_t* to,
                  DevicePlane destination) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    const int end = min(first + samples_at_once, destination.width);
    for (int x = first; x < end; ++x) to[place(destination, x, y)] = from[place(source, x, y)] / 2;
}
