#include "engines/merge/blend_cl.h"

#include "core/convert.h"

BlendCl::BlendCl(ko_qv_opencl_handler& device)
    : device_(device),
      block_luma_(device, "engines/merge/blend", "block_luma"),
      blend_(device, "engines/merge/blend", "blend") {}

void BlendCl::run(const DeviceNv12<const uint8_t>& base, const DeviceNv12<uint8_t> (&others)[2],
                  const bool (&usable)[2], const BlendSettings& settings, const DeviceNv12<uint8_t>& out,
                  const DeviceImage<float>& variance) {
    const ZelSize blocks = variance.size();
    std::vector<DeviceImage<float>> luma;
    const auto find_luma = [&](const auto& frame) {
        luma.emplace_back(device_, blocks);
        block_luma_.run(blocks, frame.luma, luma.back());
    };
    find_luma(base);
    for (int i = 0; i < 2; ++i)
        if (usable[i]) find_luma(others[i]);

    // There are so few blocks that the processor is done before a device has started on them.
    std::vector<MappedPlane<float>> seen;
    for (const DeviceImage<float>& plane : luma) seen.push_back(plane.map<float>());
    const std::vector<Image<uint8_t>> found =
        blend_weights(std::vector<Plane<float>>(seen.begin(), seen.end()), settings, variance.map<float>());
    const DeviceImage<uint8_t> weights[] = {{device_, blocks}, {device_, blocks}};
    auto next = found.begin();
    for (int i = 0; i < 2; ++i) {
        const auto to = weights[i].map<uint8_t>();
        if (usable[i])
            copy(*next++, to);
        else
            for (int y = 0; y < to.height; ++y) std::fill_n(to.row(y), to.width, 0);
    }

    const int base_weight = 256 * weight_one(luma.size());
    const auto run = [&](const auto& plane, const auto& first, const auto& second, const auto& to,
                         int channels) {
        blend_.run(to.size(), plane, first, second, weights[0], weights[1], base_weight, channels, to);
    };
    run(base.luma, others[0].luma, others[1].luma, out.luma, 1);
    run(base.chroma, others[0].chroma, others[1].chroma, out.chroma, 2);
}
