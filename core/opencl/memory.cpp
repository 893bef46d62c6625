#include "core/opencl/memory.h"

#include "core/convert.h"

DeviceMemory::DeviceMemory(ko_qv_opencl_handler& device, cl_mem_flags flags, const void* host, size_t bytes)
    : device_(&device),
      bytes_(bytes),
      memory_(opencl().clCreateBuffer(device.context.get(), flags, bytes, const_cast<void*>(host)),
              ReleaseDeviceMemory{flags & CL_MEM_USE_HOST_PTR ? device.queue.get() : nullptr}) {}

void ReleaseDeviceMemory::operator()(cl_mem memory) const {
    if (!may_use_opencl()) return;
    if (wait_for) opencl().clFinish.function(wait_for);
    opencl().clReleaseMemObject.function(memory);
}

void* DeviceMemory::map(bool only_read, size_t first_byte, size_t bytes) const {
    device_->finish();   // which also reads the times of kernels
    const cl_map_flags access = only_read ? CL_MAP_READ : CL_MAP_READ | CL_MAP_WRITE;
    return opencl().clEnqueueMapBuffer(device_->queue.get(), memory_.get(), cl_bool{CL_TRUE}, access,
                                       first_byte, bytes, 0, nullptr, nullptr);
}

void Unmap::operator()(const void* mapped) const {
    opencl().clEnqueueUnmapMemObject.function(queue, memory, const_cast<void*>(mapped), 0, nullptr, nullptr);
}

Nv12Image host_copy(const DeviceImage<uint8_t>& luma, const DeviceImage<uint8_t>& chroma) {
    Nv12Image image(luma.size());
    copy(luma.map(), image.luma);
    copy(chroma.map(), image.chroma);
    return image;
}
