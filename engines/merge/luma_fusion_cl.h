// ko_qv_luma_processing_host on an OpenCL device
#pragma once
#include <span>

#include "core/opencl/kernel.h"
#include "engines/merge/luma_fusion.h"

class LumaFusionCl {
  public:
    explicit LumaFusionCl(ko_qv_opencl_handler& device);

    void run(const DeviceImage<uint8_t>& dark, const DeviceImage<const uint8_t>& middle,
             const DeviceImage<uint8_t>& bright, const LumaBlendSettings& settings,
             const DeviceImage<uint8_t>& out);

    // Of the three exposures of the last run, without the exposures themselves
    std::span<const DeviceImage<uint8_t>, 3> pyramids() const {
        return std::span(pyramids_.latest()).first<3>();
    }

  private:
    ko_qv_opencl_handler& device_;
    ko_qv_opencl_kernel reduce_, fuse_;
    KeptPictures<DeviceImage<uint8_t>, 4> pyramids_;   // the last one for the result
};
