#include "core/error.h"
#include "engines/enhance/denoise_chroma_cl.h"
#include "engines/enhance/denoise_luma_cl.h"
#include "engines/merge/blend_cl.h"
#include "engines/registration/register.h"
#include "engines/registration/warp_cl.h"
#include "pipelines/still/ull_v2.h"

namespace {
// What one picture leaves for the next
struct Engines {
    explicit Engines(ko_qv_opencl_handler& device)
        : device(device), warp(device), blend(device), luma(device), chroma(device) {}

    ko_qv_opencl_handler& device;
    WarpCl warp;
    BlendCl blend;
    DenoiseLumaCl luma;
    DenoiseChromaCl chroma;
    KeptPictures<DeviceNv12<uint8_t>, 2> aligned;
    KeptPictures<DeviceNv12<uint8_t>, 1> blended;
};

class UllV2Opencl : public UllV2Composition {
  public:
    UllV2Opencl(Engines& engines, std::span<const Frame> frames, Nv12<uint8_t> picture)
        : engines_(engines),
          host_frames_(frames),
          frames_{{engines.device, frames[0]}, {engines.device, frames[1]}, {engines.device, frames[2]}},
          picture_(engines.device, picture),
          aligned_(engines.aligned.of_size(engines.device, picture.luma.size())),
          blended_(engines.blended.of_size(engines.device, picture.luma.size())[0]) {}

    std::vector<GlobalMotion> align() override {
        motions_ = find_motions(host_frames_);
        for (int i = 0; i < 2; ++i)
            if (!motions_[i].is_lost) engines_.warp.run(frames_[i + 1], motions_[i].motion, aligned_[i]);
        engines_.device.finish_if_timed();
        return motions_;
    }
    void blend(const BlendSettings& settings) override {
        variance_ = engines_.blend.run(frames_[0], aligned_, motions_, settings, blended_);
        engines_.device.finish_if_timed();
        latest_ = {&blended_.luma, &blended_.chroma};
    }
    void denoise_luma(const DenoiseLumaSettings& settings) override {
        engines_.luma.run(blended_.luma, variance_, settings, picture_.luma);
        engines_.device.finish_if_timed();
        latest_.luma = &picture_.luma;
    }
    void denoise_chroma(const DenoiseChromaSettings& settings) override {
        engines_.chroma.run(picture_.luma, blended_.chroma, variance_, settings, picture_.chroma);
        engines_.device.finish_if_timed();
        latest_.chroma = &picture_.chroma;
    }
    void finish() override { picture_.luma.map(), picture_.chroma.map(); }

    std::vector<Frame> burst() override {
        std::vector<Frame> burst{host_frames_[0]};
        for (int i = 0; i < 2; ++i)
            if (!motions_[i].is_lost)
                burst.push_back(seen_.emplace_back(host_copy(aligned_[i].luma, aligned_[i].chroma)));
        return burst;
    }
    Frame picture() override { return seen_.emplace_back(host_copy(*latest_.luma, *latest_.chroma)); }

  private:
    Engines& engines_;
    const std::span<const Frame> host_frames_;
    const DeviceNv12<const uint8_t> frames_[3];
    const DeviceNv12<uint8_t> picture_;
    std::vector<GlobalMotion> motions_;   // of the second and the third frame
    const std::array<DeviceNv12<uint8_t>, 2>& aligned_;
    const DeviceNv12<uint8_t>& blended_;
    DeviceImage<float> variance_;   // of the noise that is left in each block
    struct {
        const DeviceImage<uint8_t>*luma, *chroma;
    } latest_{};
    std::vector<Nv12Image> seen_;   // for dumps, in the host's memory
};
}

UllV2Target ull_v2_opencl(ko_qv_context& context) {
    ko_qv_opencl_handler* const device = opencl_device(context);
    require(device, "There is no OpenCL device.");
    const auto engines = std::make_shared<Engines>(*device);
    return [engines](std::span<const Frame> frames, Nv12<uint8_t> picture) {
        require(frames.size() == 3, "ULLv2 GPU implementation supports only 3 input frames.");
        return std::make_unique<UllV2Opencl>(*engines, frames, picture);
    };
}
