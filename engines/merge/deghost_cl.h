// ko_qv_deghost_host on an OpenCL device
#pragma once
#include "core/opencl/kernel.h"
#include "engines/merge/deghost_settings.h"

class DeghostCl {
  public:
    explicit DeghostCl(ko_qv_opencl_handler& device);

    void run(const DeviceNv12<const uint8_t>& reference, const DeghostParams& params,
             const DeviceNv12<uint8_t>& frame);

  private:
    ko_qv_opencl_handler& device_;
    ko_qv_opencl_kernel find_, amplify_, replace_;
    KeptPictures<DeviceImage<uint8_t>, 4> maps_;   // with a sample for each block
};
