// Runs on the processor what OpenCL devices run as kernels: the functions in .clh headers that
// core/blocks.clh tells about.
#pragma once
#include "core/opencl/host_and_device.clh"
#include "core/vector_code.h"
#include "core/view.h"
#include "platform/parallel.h"

// For functions in .clh headers, which take it with the pointer to the plane's first sample
template <class Sample> DevicePlane shape_of(Plane<Sample> plane) {
    return {0, plane.width, plane.height, plane.stride / int{sizeof(Sample)}};
}

// Calls step(first, y) for each `samples_at_once` samples of a row, or blocks of 2x2 samples,
template <class Step> VECTOR_CODE void for_row(int width, int y, const Step& step) {
    for (int first = 0; first < width; first += samples_at_once) step(first, y);
}
// and for all rows, in parallel.
template <class Step> void for_samples(ZelSize size, const Step& step) {
    parallel_for(size.height, [&](int y) { for_row(size.width, y, step); });
}
