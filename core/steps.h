// Runs steps on the processor that devices have, too: functions in .clh headers, each of which works on
// `samples_at_once` samples of a row.
#pragma once
#include "core/opencl/host_and_device.clh"
#include "core/vector_code.h"
#include "core/view.h"
#include "platform/parallel.h"

// As a device sees it. The first sample is where the plane starts.
template <class Sample> DevicePlane shape_of(Plane<Sample> plane) {
    return {0, plane.width, plane.height, plane.stride / int{sizeof(Sample)}};
}

// Calls step(first, y) for each `samples_at_once` samples of a row,
template <class Step> VECTOR_CODE void for_row(int width, int y, const Step& step) {
    for (int first = 0; first < width; first += samples_at_once) step(first, y);
}
// and for all rows, in parallel.
template <class Step> void for_samples(ZelSize size, const Step& step) {
    parallel_for(size.height, [&](int y) { for_row(size.width, y, step); });
}
