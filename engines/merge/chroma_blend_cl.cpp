#include "engines/merge/chroma_blend_cl.h"

static DeviceMemory table(ko_qv_opencl_handler& device, const auto& values) {
    return DeviceMemory::copy_of(device, values.data(), sizeof values);
}

ChromaBlendCl::ChromaBlendCl(ko_qv_opencl_handler& device)
    : device_(device),
      blend_(device, "engines/merge/chroma_blend", "chroma_blended"),
      linear_(table(device, GammaCurves().linear)),
      codes_(table(device, GammaCurves().codes)) {}

void ChromaBlendCl::run(const DeviceNv12<uint8_t>& dark, const DeviceNv12<const uint8_t>& middle,
                        const DeviceNv12<uint8_t>& bright, const ChromaBlendSettings& settings,
                        const DeviceNv12<uint8_t>& picture) {
    const ZelSize size = picture.luma.size();
    blend_.run({(size.width + 1) / 2, (size.height + 1) / 2}, dark, middle, bright,
               table(device_, settings.stages[0].weights(Arithmetic::single_precision)),
               table(device_, settings.stages[1].weights(Arithmetic::single_precision)), linear_, codes_,
               picture);
}
