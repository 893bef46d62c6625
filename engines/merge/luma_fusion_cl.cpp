#include "engines/merge/luma_fusion_cl.h"

#include "engines/merge/luma_fusion.clh"

LumaFusionCl::LumaFusionCl(ko_qv_opencl_handler& device)
    : device_(device),
      reduce_(device, "engines/merge/luma_fusion", "reduce"),
      fuse_(device, "engines/merge/luma_fusion", "fuse") {}

void LumaFusionCl::run(const DeviceImage<uint8_t>& dark, const DeviceImage<const uint8_t>& middle,
                       const DeviceImage<uint8_t>& bright, const LumaBlendSettings& settings,
                       const DeviceImage<uint8_t>& out) {
    const PyramidLayout layout = luma_pyramid_layout(out.size());
    const auto& pyramids = pyramids_.of_size(device_, layout.buffer);

    // From the full size down to the smallest level, and then an empty plane: below that, nothing is left.
    std::vector<DeviceImage<const uint8_t>> exposures[] = {{dark}, {middle}, {bright}};
    std::vector<DeviceImage<uint8_t>> results{out};
    const auto add_levels = [&](auto& levels, const DeviceImage<uint8_t>& pyramid) {
        const int stride = pyramid.plane().stride;
        for (const auto& [x, y, width, height] : layout.levels)
            levels.emplace_back(pyramid.memory(), DevicePlane{y * stride + x, width, height, stride});
        levels.emplace_back();
    };
    const int smallest = layout.levels.size();
    for (int i = 0; i < 3; ++i) {
        add_levels(exposures[i], pyramids[i]);
        for (int level = 1; level <= smallest; ++level)
            reduce_.run(exposures[i][level].size(), exposures[i][level - 1], exposures[i][level]);
    }
    add_levels(results, pyramids[3]);

    const ExposureWeights weights(settings);
    const DeviceMemory of_dark = DeviceMemory::copy_of(device_, &weights.dark, sizeof weights.dark),
                       of_middle = DeviceMemory::copy_of(device_, &weights.middle, sizeof weights.middle);
    const auto& [darks, middles, brights] = exposures;
    for (int i = smallest; i >= 0; --i) {
        const auto [width, height] = results[i].size();
        const LevelSettings level{weights.gain(i, smallest), weights.by_most_bright()};
        fuse_.run({(width + 1) / 2, height}, darks[i], middles[i], brights[i], darks[i + 1], middles[i + 1],
                  brights[i + 1], results[i + 1], of_dark, of_middle, level, results[i]);
    }
}
