// `denoise_chroma` on an OpenCL device
#pragma once
#include "core/opencl/kernel.h"
#include "engines/enhance/denoise_chroma.h"

class DenoiseChromaCl {
  public:
    explicit DenoiseChromaCl(ko_qv_opencl_handler& device);

    void run(const DeviceImage<uint8_t>& luma, const DeviceImage<uint8_t>& chroma,
             const DeviceImage<float>& variance, const DenoiseChromaSettings& settings,
             const DeviceImage<uint8_t>& out);

  private:
    ko_qv_opencl_handler& device_;
    ko_qv_opencl_kernel reduce_luma_, reduce_chroma_, smooth_, enlarge_;
    KeptPictures<DeviceImage<float>, 1> planes_, smoothed_;
};
