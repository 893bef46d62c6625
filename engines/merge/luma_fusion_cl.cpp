#include "engines/merge/luma_fusion_cl.h"

LumaFusionCl::LumaFusionCl(ko_qv_opencl_handler& device)
    : device_(device),
      reduce_(device, "engines/merge/luma_fusion", "reduce"),
      fuse_(device, "engines/merge/luma_fusion", "fuse") {}

namespace {
struct Level {
    Level(const DeviceMemory& memory, DevicePlane plane) : memory(memory.get()), plane(plane) {}
    template <class Sample> Level(const DeviceImage<Sample>& image) : Level(image.memory(), image.plane()) {}
    cl_mem memory;
    DevicePlane plane;
};
}

void LumaFusionCl::run(const DeviceImage<uint8_t>& dark, const DeviceImage<const uint8_t>& middle,
                       const DeviceImage<uint8_t>& bright, const LumaBlendSettings& settings,
                       const DeviceImage<uint8_t>& out) {
    const PyramidLayout layout = luma_pyramid_layout(out.size());
    const auto& pyramids = pyramids_.of_size(device_, layout.buffer);

    std::vector<Level> levels[] = {{dark}, {middle}, {bright}, {out}};
    for (int i = 0; i < 4; ++i)
        for (const ZelRect& rect : layout.levels) {
            const int stride = pyramids[i].plane().stride;
            const Level level(pyramids[i].memory(),
                              {rect.y * stride + rect.x, rect.width, rect.height, stride});
            const Level larger = levels[i].back();
            if (i < 3)
                reduce_.run({rect.width, rect.height}, larger.memory, larger.plane, level.memory,
                            level.plane);
            levels[i].push_back(level);
        }

    const ExposureWeights weights(settings);
    const DeviceMemory of_dark = DeviceMemory::copy_of(device_, &weights.dark, sizeof weights.dark),
                       of_middle = DeviceMemory::copy_of(device_, &weights.middle, sizeof weights.middle);
    const int smallest = layout.levels.size();
    for (int i = smallest; i >= 0; --i) {
        const DevicePlane plane = levels[3][i].plane;
        const int smaller = std::min(i + 1, smallest);
        const DevicePlane smaller_plane = i < smallest ? levels[3][smaller].plane : DevicePlane{};
        fuse_.run({(plane.width + 1) / 2, plane.height}, levels[0][i].memory, levels[0][i].plane,
                  levels[1][i].memory, levels[1][i].plane, levels[2][i].memory, levels[2][i].plane,
                  levels[0][smaller].memory, levels[1][smaller].memory, levels[2][smaller].memory,
                  smaller_plane, levels[3][smaller].memory, of_dark, of_middle, weights.gain(i, smallest),
                  weights.by_most_bright(), levels[3][i].memory, plane);
    }
}
