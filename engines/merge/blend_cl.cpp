#include "engines/merge/blend_cl.h"

#include "engines/merge/blend.clh"

BlendCl::BlendCl(ko_qv_opencl_handler& device)
    : device_(device),
      block_luma_(device, "engines/merge/blend", "block_luma"),
      blend_(device, "engines/merge/blend", "blend") {}

DeviceImage<float> BlendCl::run(const DeviceNv12<const uint8_t>& base,
                                const std::array<DeviceNv12<uint8_t>, 2>& others,
                                std::span<const GlobalMotion> motions, const BlendSettings& settings,
                                const DeviceNv12<uint8_t>& out) {
    const ZelSize blocks = blocks_of(out.luma.size());
    const auto& luma = luma_.of_size(device_, blocks);
    const int is_warped[] = {motions[0].is_undone_by_warp(), motions[1].is_undone_by_warp()};
    block_luma_.run(blocks, base.luma, 0, luma[0]);
    for (int i = 0; i < 2; ++i)
        if (!motions[i].is_lost) block_luma_.run(blocks, others[i].luma, is_warped[i], luma[i + 1]);

    // There are so few blocks that the processor is done before a device has started on them.
    std::vector<MappedPlane<float>> seen;
    for (int i = 0; i < 3; ++i)
        if (i == 0 || !motions[i - 1].is_lost) seen.push_back(luma[i].map<float>());
    const Image<float> variance(blocks);
    const std::vector<Plane<float>> means(seen.begin(), seen.end());
    const std::vector<Image<uint8_t>> found = blend_weights(means, settings, variance);
    const int noise = most_noise(means, found);
    auto next = found.begin();
    const auto weights_of = [&](int i) {
        if (!motions[i].is_lost) return DeviceImage<uint8_t>::copy_of(device_, *next++);
        const Image<uint8_t> none(blocks);
        std::fill_n(none->data, none->stride * none->height, 0);
        return DeviceImage<uint8_t>::copy_of(device_, none);
    };
    const DeviceImage<uint8_t> weights[] = {weights_of(0), weights_of(1)};

    const int base_weight = 256 * weight_one(means.size());
    const auto run = [&](const auto& plane, const auto& second, const auto& third, const auto& to,
                         int channels) {
        const BlendedThree how{is_warped[0], is_warped[1], base_weight, noise, channels};
        blend_.run(to.size(), plane, second, weights[0], third, weights[1], how, to);
    };
    run(base.luma, others[0].luma, others[1].luma, out.luma, 1);
    run(base.chroma, others[0].chroma, others[1].chroma, out.chroma, 2);
    return DeviceImage<float>::copy_of(device_, variance);
}
