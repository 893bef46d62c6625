#pragma once
#include <array>

#include "core/image.h"
#include "core/numbers.h"
#include "core/opencl/device.h"
#include "core/opencl/host_and_device.clh"

// Memory as the host sees it for a while. Kernels that use it are queued after this is gone.
struct Unmap {
    cl_command_queue queue;
    cl_mem memory;
    void operator()(const void* mapped) const;
};
template <class Value> using Mapped = std::unique_ptr<Value[], Unmap>;

struct ReleaseDeviceMemory {
    cl_command_queue wait_for = nullptr;   // where kernels may still use the host's memory
    void operator()(cl_mem memory) const;
};

// Memory that kernels see as `global Value*` or `constant Value*`. Copies share it.
class DeviceMemory {
  public:
    DeviceMemory() = default;
    // The device's own
    DeviceMemory(ko_qv_opencl_handler& device, size_t bytes)
        : DeviceMemory(device, CL_MEM_READ_WRITE, nullptr, bytes) {}
    // The host's, used in place where the device can. What kernels wrote is there once it was mapped. The end
    // of this object waits for them, so that the memory may go afterwards.
    DeviceMemory(ko_qv_opencl_handler& device, void* host, size_t bytes)
        : DeviceMemory(device, CL_MEM_READ_WRITE | CL_MEM_USE_HOST_PTR, host, bytes) {}
    DeviceMemory(ko_qv_opencl_handler& device, const void* host, size_t bytes)   // kernels only read it
        : DeviceMemory(device, CL_MEM_READ_ONLY | CL_MEM_USE_HOST_PTR, host, bytes) {}
    // A copy of a small table or record. Both may go as soon as the kernel is queued.
    static DeviceMemory copy_of(ko_qv_opencl_handler& device, const void* host, size_t bytes) {
        return {device, CL_MEM_READ_ONLY | CL_MEM_COPY_HOST_PTR, host, bytes};
    }
    // Takes over an image, which can't be mapped.
    DeviceMemory(ko_qv_opencl_handler& device, cl_mem image)
        : device_(&device), memory_(image, ReleaseDeviceMemory{}) {}

    // Waits for all that was queued. Constant values can't be changed.
    template <class Value> Mapped<Value> map() const { return map<Value>(0, bytes_); }
    template <class Value> Mapped<Value> map(size_t first_byte, size_t bytes) const {
        return {static_cast<Value*>(map(std::is_const_v<Value>, first_byte, bytes)),
                Unmap{device_->queue.get(), memory_.get()}};
    }

    cl_mem get() const { return memory_.get(); }

  private:
    DeviceMemory(ko_qv_opencl_handler& device, cl_mem_flags flags, const void* host, size_t bytes);
    void* map(bool only_read, size_t first_byte, size_t bytes) const;

    ko_qv_opencl_handler* device_ = nullptr;
    size_t bytes_ = 0;
    std::shared_ptr<_cl_mem> memory_;
};

template <class Sample> struct MappedPlane : Plane<Sample> { Mapped<Sample> memory; };

// A plane that kernels take as PLANE_ARGUMENTS(Sample, name), see host_and_device.clh
template <class Sample> class DeviceImage {
  public:
    DeviceImage() = default;
    DeviceImage(ko_qv_opencl_handler& device, ZelSize size)
        : plane_{0, size.width, size.height, round_up(size.width, 64)},
          memory_(device, sizeof(Sample) * plane_.stride * size.height) {}
    DeviceImage(ko_qv_opencl_handler& device, Plane<Sample> host)
        : plane_{0, host.width, host.height, host.stride / int{sizeof(Sample)}},
          memory_(device, host.data, bytes()) {}
    // A plane of a larger buffer
    DeviceImage(const DeviceMemory& memory, DevicePlane plane) : plane_(plane), memory_(memory) {}
    // A copy of the host's, which may go at once
    static DeviceImage copy_of(ko_qv_opencl_handler& device, Plane<const Sample> host) {
        DeviceImage copy;
        copy.plane_ = {0, host.width, host.height, host.stride / int{sizeof(Sample)}};
        copy.memory_ = DeviceMemory::copy_of(device, host.data, copy.bytes());
        return copy;
    }

    operator DeviceImage<const Sample>() const { return {memory_, plane_}; }

    const DeviceMemory& memory() const { return memory_; }
    const DevicePlane& plane() const { return plane_; }
    ZelSize size() const { return {plane_.width, plane_.height}; }

    // As DeviceMemory::map. To change samples, ask for such that aren't constant.
    template <class Value = const Sample> MappedPlane<Value> map() const {
        // Were the memory a variable of its own that moves into the plane, clang 22 would warn that the plane
        // points to something that ends here.
        MappedPlane<Value> plane;
        plane.memory = memory_.map<Value>(sizeof(Sample) * plane_.offset, bytes());
        static_cast<Plane<Value>&>(plane) = {plane.memory.get(), plane_.width, plane_.height,
                                             plane_.stride * int{sizeof(Sample)}};
        return plane;
    }

  private:
    size_t bytes() const {
        return sizeof(Sample) * (size_t(plane_.stride) * (plane_.height - 1) + plane_.width);
    }

    DevicePlane plane_{};
    DeviceMemory memory_;
};

// The planes of a host's frame. Where each begins as a further row of the one before would, they share a
// buffer: GPUs that have no memory of their own use the host's in place if it starts on a page and ends on a
// cache line, which frames often do, but not their chroma.
template <class Sample, size_t count>
std::array<DeviceImage<Sample>, count> planes_on_device(ko_qv_opencl_handler& device,
                                                        const Plane<Sample> (&host)[count]) {
    std::array<DeviceImage<Sample>, count> planes;
    bool is_one_block = true;
    for (size_t i = 1; i < count; ++i) is_one_block &= host[i].data == host[i - 1].row(host[i - 1].height);
    if (!is_one_block) {
        for (size_t i = 0; i < count; ++i) planes[i] = {device, host[i]};
        return planes;
    }
    const Plane<Sample>& last = host[count - 1];
    const Sample *const begin = host[0].data, *const end = last.row(last.height - 1) + last.width;
    const DeviceMemory memory(device, host[0].data, (end - begin) * sizeof(Sample));
    for (size_t i = 0; i < count; ++i)
        planes[i] = {memory,
                     {static_cast<int>(host[i].data - begin), host[i].width, host[i].height,
                      host[i].stride / int{sizeof(Sample)}}};
    return planes;
}

// A frame that kernels take as NV12_ARGUMENTS(Sample, name)
template <class Sample> struct DeviceNv12 {
    DeviceNv12() = default;
    DeviceNv12(ko_qv_opencl_handler& device, ZelSize size)
        : luma(device, size), chroma(device, {size.width / 2 * 2, size.height / 2}) {}
    DeviceNv12(ko_qv_opencl_handler& device, Nv12<Sample> host) {
        const auto planes = planes_on_device(device, {host.luma, host.chroma});
        luma = planes[0], chroma = planes[1];
    }

    DeviceImage<Sample> luma, chroma;
};

// Pictures of one size that a step keeps for the next run. Where one of them can't be made, none is kept.
template <class Picture, int count> class KeptPictures {
  public:
    std::array<Picture, count>& of_size(ko_qv_opencl_handler& device, ZelSize size) {
        if (same(size, size_)) return pictures_;
        size_ = {}, pictures_ = {};   // so that the device has room for the new ones
        std::array<Picture, count> made;
        for (Picture& picture : made) picture = {device, size};
        size_ = size, pictures_ = std::move(made);
        return pictures_;
    }
    const std::array<Picture, count>& latest() const { return pictures_; }

  private:
    ZelSize size_{};
    std::array<Picture, count> pictures_;
};

// The picture as it is now, in the host's memory
Nv12Image host_copy(const DeviceImage<uint8_t>& luma, const DeviceImage<uint8_t>& chroma);
