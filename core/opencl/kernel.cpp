#include "core/opencl/kernel.h"

#include "core/opencl/program.h"

ko_qv_opencl_kernel::ko_qv_opencl_kernel(ko_qv_opencl_handler& device, const char* program,
                                         const char* kernel, const std::string& options)
    : device_(&device), kernel_(opencl().clCreateKernel(opencl_program(device, program, options), kernel)) {}

void ko_qv_opencl_kernel::enqueue_samples(ZelSize samples) {
    // On a GPU, neighbours in a row run together. A processor has one item for so many samples.
    const int at_once = device_->samples_at_once, group_size = at_once == 1 ? 64 : 1;
    enqueue({(samples.width - 1) / (at_once * group_size) + 1, samples.height}, group_size);
}

void ko_qv_opencl_kernel::enqueue(ZelSize groups, int group_size) {
    const size_t group[] = {static_cast<size_t>(group_size), 1},
                 items[] = {group[0] * groups.width, static_cast<size_t>(groups.height)};
    opencl().clEnqueueNDRangeKernel(device_->queue.get(), kernel_.get(), 2, nullptr, items, group, 0, nullptr,
                                    nullptr);
}
