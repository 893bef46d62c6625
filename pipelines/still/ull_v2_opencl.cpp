#include "pipelines/still/ull_v2_opencl.h"

#include "core/error.h"
#include "engines/enhance/denoise_chroma_cl.h"
#include "engines/enhance/denoise_luma_cl.h"
#include "engines/merge/blend_cl.h"
#include "engines/registration/align.h"
#include "engines/registration/warp_cl.h"
#include "platform/parallel.h"

namespace {
// What one picture leaves for the next
struct Engines {
    explicit Engines(ko_qv_opencl_handler& device)
        : device(device), warp(device), blend(device), luma(device), chroma(device) {}

    void make_room_for(ZelSize picture) {
        if (same(picture, blended.luma.size())) return;
        for (DeviceNv12<uint8_t>* frame : {&aligned[0], &aligned[1], &blended}) *frame = {device, picture};
        variance = {device, blocks_of(picture)};
    }

    ko_qv_opencl_handler& device;
    ko_qv_warp_cl warp;
    BlendCl blend;
    DenoiseLumaCl luma;
    DenoiseChromaCl chroma;
    DeviceNv12<uint8_t> aligned[2], blended;
    DeviceImage<float> variance;   // of the noise that is left in each block
};

class UllOpencl : public UllComposition {
  public:
    UllOpencl(Engines& engines, std::span<const Frame> frames, Nv12<uint8_t> picture)
        : engines_(engines),
          host_frames_(frames),
          frames_{{engines.device, frames[0]}, {engines.device, frames[1]}, {engines.device, frames[2]}},
          picture_(engines.device, picture) {
        engines.make_room_for(picture.luma.size());
    }

    void align() override {
        const Pyramid reference = reference_pyramid(host_frames_[0].luma);
        GlobalMotion motions[2];
        parallel_for(2, [&](int i) { motions[i] = ko_qv_global_me(reference, host_frames_[i + 1].luma); });
        for (int i = 0; i < 2; ++i) {
            usable_[i] = !motions[i].exceeds_envelope;
            if (usable_[i]) engines_.warp.run(frames_[i + 1], motions[i].motion, engines_.aligned[i]);
        }
    }
    void blend(const BlendSettings& settings) override {
        engines_.blend.run(frames_[0], engines_.aligned, usable_, settings, engines_.blended,
                           engines_.variance);
        latest_ = {&engines_.blended.luma, &engines_.blended.chroma};
    }
    void denoise_luma(const DenoiseLumaSettings& settings) override {
        engines_.luma.run(engines_.blended.luma, engines_.variance, settings, picture_.luma);
        latest_.luma = &picture_.luma;
    }
    void denoise_chroma(const DenoiseChromaSettings& settings) override {
        engines_.chroma.run(picture_.luma, engines_.blended.chroma, engines_.variance, settings,
                            picture_.chroma);
        latest_.chroma = &picture_.chroma;
    }
    void finish() override { picture_.luma.map(), picture_.chroma.map(); }

    std::vector<Frame> burst() override {
        std::vector<Frame> burst{host_frames_[0]};
        for (int i = 0; i < 2; ++i)
            if (usable_[i])
                burst.push_back(
                    seen_.emplace_back(host_copy(engines_.aligned[i].luma, engines_.aligned[i].chroma)));
        return burst;
    }
    Frame picture() override { return seen_.emplace_back(host_copy(*latest_.luma, *latest_.chroma)); }

  private:
    Engines& engines_;
    const std::span<const Frame> host_frames_;
    const DeviceNv12<const uint8_t> frames_[3];
    const DeviceNv12<uint8_t> picture_;
    bool usable_[2]{};
    struct {
        const DeviceImage<uint8_t>*luma, *chroma;
    } latest_{};
    std::vector<Nv12Image> seen_;   // for dumps, in the host's memory
};
}

UllTarget ull_opencl(ko_qv_context& context) {
    ko_qv_opencl_handler* const device = opencl_device(context);
    require(device, "There is no OpenCL device.");
    const auto engines = std::make_shared<Engines>(*device);
    return [engines](std::span<const Frame> frames, Nv12<uint8_t> picture) {
        require(frames.size() == 3, "ULLv2 GPU implementation supports only 3 input frames.");
        return std::make_unique<UllOpencl>(*engines, frames, picture);
    };
}
