#include "core/opencl/host_and_device.clh"

kernel void broken(global uint8_t* to) { to[0] = nowhere; }
