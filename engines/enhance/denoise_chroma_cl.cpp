#include "engines/enhance/denoise_chroma_cl.h"

#include "engines/enhance/denoise_chroma.clh"

static constexpr char program[] = "engines/enhance/denoise_chroma";

DenoiseChromaCl::DenoiseChromaCl(ko_qv_opencl_handler& device)
    : device_(device),
      reduce_luma_(device, program, "reduce_luma"),
      reduce_chroma_(device, program, "reduce_chroma"),
      smooth_(device, program, "smooth_chroma"),
      enlarge_(device, program, "enlarge_chroma") {}

void DenoiseChromaCl::run(const DeviceImage<uint8_t>& luma, const DeviceImage<uint8_t>& chroma,
                          const DeviceImage<float>& variance, const DenoiseChromaSettings& settings,
                          const DeviceImage<uint8_t>& out) {
    const ZelSize size{(luma.size().width + 3) / 4, (luma.size().height + 3) / 4};
    const auto& [planes] = planes_.of_size(device_, {size.width + 2 * chroma_radius, 3 * size.height});
    const auto& [smoothed] = smoothed_.of_size(device_, {size.width, 2 * size.height});
    reduce_luma_.run(size, luma, planes);
    reduce_chroma_.run(size, chroma, planes);
    smooth_.run(size, planes, variance, settings, smoothed);
    enlarge_.run({size.width, out.size().height}, smoothed, out);
}
