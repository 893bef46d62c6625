// ko_qv_warp_host for frames in NV12, on an OpenCL device
#pragma once
#include "core/opencl/kernel.h"
#include "engines/registration/motion.h"

class WarpCl {
  public:
    explicit WarpCl(ko_qv_opencl_handler& device);

    void run(const DeviceNv12<const uint8_t>& src, const Motion& motion, const DeviceNv12<uint8_t>& dst);

  private:
    ko_qv_opencl_kernel luma_, colours_;
};
