// ko_qv_chroma_blend_host on an OpenCL device, with the built-in gamma curves
#pragma once
#include "core/opencl/kernel.h"
#include "engines/merge/chroma_blend.h"

class ChromaBlendCl {
  public:
    explicit ChromaBlendCl(ko_qv_opencl_handler& device);

    // `picture` holds the composed luma.
    void run(const DeviceNv12<uint8_t>& dark, const DeviceNv12<const uint8_t>& middle,
             const DeviceNv12<uint8_t>& bright, const ChromaBlendSettings& settings,
             const DeviceNv12<uint8_t>& picture);

  private:
    ko_qv_opencl_handler& device_;
    ko_qv_opencl_kernel blend_;
    DeviceMemory linear_, codes_;
};
