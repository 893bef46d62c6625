// `blend` on an OpenCL device, for three frames
#pragma once
#include "core/opencl/kernel.h"
#include "engines/merge/blend.h"

class BlendCl {
  public:
    explicit BlendCl(ko_qv_opencl_handler& device);

    // Of the other frames, the usable ones take part. Returns the variance of the noise that is left in each
    // block.
    DeviceImage<float> run(const DeviceNv12<const uint8_t>& base,
                           const std::array<DeviceNv12<uint8_t>, 2>& others, const bool (&usable)[2],
                           const BlendSettings& settings, const DeviceNv12<uint8_t>& out);

  private:
    ko_qv_opencl_handler& device_;
    ko_qv_opencl_kernel block_luma_, blend_;
    KeptPictures<DeviceImage<float>, 3> luma_;   // of each frame's blocks
};
