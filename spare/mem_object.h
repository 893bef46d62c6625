// Pictures of the host's that OpenCL devices see as buffers or as images.
#pragma once
#include <optional>

#include "core/opencl/memory.h"
#include "spare/frame.h"

class ko_qv_mem_object {
  public:
    // Somebody else's memory, or memory of its own
    explicit ko_qv_mem_object(const ko_qv_host_buffer& host) : host_(host) {}
    ko_qv_mem_object(int32_t width, int32_t height, int32_t stride, int32_t format);

    // Shows the device the picture as it is now: as a CL_MEM_OBJECT_BUFFER, or as a CL_MEM_OBJECT_IMAGE2D,
    // which is a copy of its first plane.
    void map(ko_qv_opencl_handler& device, cl_mem_object_type type);
    void unmap() { cl_ = {}, type_ = 0; }
    void download() const;   // what kernels made of it. Waits for them.

    // Whether a device that shares the host's memory can work on the picture in place: it begins with a page,
    // and has whole cache lines. Others are copied.
    bool is_zero_copy() const;

    const ko_qv_host_buffer& host() const { return host_; }
    const DeviceMemory& cl() const { return cl_; }
    cl_mem_object_type type() const { return type_; }   // 0 while the device doesn't see it

  private:
    std::shared_ptr<ko_qv_host_buffer> own_;
    ko_qv_host_buffer host_;
    ko_qv_opencl_handler* device_ = nullptr;
    DeviceMemory cl_;
    cl_mem_object_type type_ = 0;
};

void ko_qv_log_mem_object_host(const char* name, const std::vector<const ko_qv_mem_object*>& objects);

// What a kernel gets that takes one kind of memory, whatever a picture has: the picture's own, or other
// memory for this run alone.
class ko_qv_eng_arg_cl {
  public:
    ko_qv_eng_arg_cl(ko_qv_mem_object& picture, ko_qv_opencl_handler& device, cl_mem_object_type type);

    const DeviceMemory& cl() const { return (own_ ? *own_ : picture_).cl(); }
    void update_picture();   // after the run, if the kernel writes

  private:
    ko_qv_mem_object& picture_;
    ko_qv_opencl_handler& device_;
    std::optional<ko_qv_mem_object> own_;
};
