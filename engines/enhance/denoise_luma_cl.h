// denoise_luma on an OpenCL device
#pragma once
#include "core/opencl/kernel.h"
#include "engines/enhance/denoise_luma.h"

class DenoiseLumaCl {
  public:
    explicit DenoiseLumaCl(ko_qv_opencl_handler& device)
        : kernel_(device, "engines/enhance/denoise_luma", "denoise_luma") {}

    void run(const DeviceImage<uint8_t>& src, const DeviceImage<float>& variance,
             const DenoiseLumaSettings& settings, const DeviceImage<uint8_t>& out) {
        kernel_.run({out.plane().width, out.plane().height}, src, variance, settings, out);
    }

  private:
    ko_qv_opencl_kernel kernel_;
};
