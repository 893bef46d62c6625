#include "core/opencl/memory.h"

DeviceMemory::DeviceMemory(ko_qv_opencl_handler& device, size_t bytes)
    : queue_(device.queue.get()),
      bytes_(bytes),
      memory_(opencl().clCreateBuffer(device.context.get(), CL_MEM_READ_WRITE, bytes, nullptr), {nullptr}) {}

DeviceMemory::DeviceMemory(ko_qv_opencl_handler& device, void* host, size_t bytes)
    : queue_(device.queue.get()),
      bytes_(bytes),
      memory_(
          opencl().clCreateBuffer(device.context.get(), CL_MEM_READ_WRITE | CL_MEM_USE_HOST_PTR, bytes, host),
          {queue_}) {}

DeviceMemory::DeviceMemory(ko_qv_opencl_handler& device, const void* host, size_t bytes)
    : queue_(device.queue.get()),
      bytes_(bytes),
      memory_(opencl().clCreateBuffer(device.context.get(), CL_MEM_READ_ONLY | CL_MEM_USE_HOST_PTR, bytes,
                                      const_cast<void*>(host)),
              {queue_}) {}

void DeviceMemory::Release::operator()(cl_mem memory) const {
    if (wait_for) opencl().clFinish.function(wait_for);
    opencl().clReleaseMemObject.function(memory);
}

void* DeviceMemory::map(bool only_read) const {
    const cl_map_flags access = only_read ? CL_MAP_READ : CL_MAP_READ | CL_MAP_WRITE;
    return opencl().clEnqueueMapBuffer(queue_, memory_.get(), cl_bool{CL_TRUE}, access, size_t{0}, bytes_, 0,
                                       nullptr, nullptr);
}

void Unmap::operator()(const void* mapped) const {
    opencl().clEnqueueUnmapMemObject.function(queue, memory, const_cast<void*>(mapped), 0, nullptr, nullptr);
}
