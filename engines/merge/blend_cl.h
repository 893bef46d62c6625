// `blend` on an OpenCL device, for three frames
#pragma once
#include "core/opencl/kernel.h"
#include "engines/merge/blend.h"
#include "engines/registration/align.h"

class BlendCl {
  public:
    explicit BlendCl(ko_qv_opencl_handler& device);

    // The others have undone their motions, and take part if they aren't lost. Returns the variance of the
    // noise that is left in each block.
    DeviceImage<float> run(const DeviceNv12<const uint8_t>& base,
                           const std::array<DeviceNv12<uint8_t>, 2>& others,
                           std::span<const GlobalMotion> motions, const BlendSettings& settings,
                           const DeviceNv12<uint8_t>& out);

  private:
    ko_qv_opencl_handler& device_;
    ko_qv_opencl_kernel block_luma_, blend_;
    KeptPictures<DeviceImage<float>, 3> luma_;   // of each frame's blocks
};
