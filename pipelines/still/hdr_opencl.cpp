#include "core/dump.h"
#include "core/error.h"
#include "core/timer.h"
#include "engines/merge/chroma_blend_cl.h"
#include "engines/merge/deghost_cl.h"
#include "engines/merge/luma_fusion_cl.h"
#include "engines/registration/warp_cl.h"
#include "pipelines/still/dump.h"
#include "pipelines/still/hdr_cpu.h"

namespace {
// What one picture leaves for the next
struct Engines {
    explicit Engines(ko_qv_opencl_handler& device)
        : device(device), warp(device), deghosting(device), luma(device), chroma(device) {}

    ko_qv_opencl_handler& device;
    WarpCl warp;
    DeghostCl deghosting;
    LumaFusionCl luma;
    ChromaBlendCl chroma;
    KeptPictures<DeviceNv12<uint8_t>, 2> aligned;
};

class HdrOpencl : public HdrComposition {
  public:
    HdrOpencl(Engines& engines, const Bracket& frames, Nv12<uint8_t> picture)
        : engines_(engines),
          host_frames_(frames),
          host_picture_(picture),
          frames_{{engines.device, frames[0]}, {engines.device, frames[1]}, {engines.device, frames[2]}},
          picture_(engines.device, picture),
          aligned_(engines.aligned.of_size(engines.device, picture.luma.size())) {}

    std::array<Histogram, 3> statistics(const Bracket& postviews) override {
        return luma_histograms(postviews);
    }

    std::array<GlobalMotion, 2> align(const std::array<Histogram, 3>& histograms) override {
        const std::array<GlobalMotion, 2> motions = fit_bracket(host_frames_, histograms);
        const StepTimer step("Warping", 3);
        for (int i = 0; i < 2; ++i)
            if (motions[i].is_lost)
                engines_.warp.run(frames_[1], no_motion, aligned_[i]);
            else
                engines_.warp.run(frames_[2 * i], motions[i].motion, aligned_[i]);
        engines_.device.finish_if_timed();
        return motions;
    }

    void deghost(const std::array<DeghostParams, 2>& params) override {
        for (int i = 0; i < 2; ++i) engines_.deghosting.run(frames_[1], params[i], aligned_[i]);
        engines_.device.finish_if_timed();
    }

    void fuse_luma(const LumaBlendSettings& settings) override {
        const auto& [dark, bright] = aligned_;
        engines_.luma.run(dark.luma, frames_[1].luma, bright.luma, settings, picture_.luma);
        engines_.device.finish_if_timed();
        if (is_on(dump_luma))
            for (int i = 0; i < 3; ++i)
                log_levels("lumapyr_0" + std::to_string(i + 1), engines_.luma.pyramids()[i].map(),
                           luma_pyramid_layout(host_picture_.luma.size()).levels);
    }

    void blend_chroma(const ChromaBlendSettings& settings, const GammaCurves&) override {
        if (is_on(dump_chroma)) log_pictures("chromaproc_in", exposures());
        const auto& [dark, bright] = aligned_;
        engines_.chroma.run(dark, frames_[1], bright, settings, picture_);
        engines_.device.finish_if_timed();
        if (is_on(dump_chroma)) ko_qv_log_ppm_frame("chromaproc_out", picture());
    }

    // Mapping waits for the device, and brings the picture into the processor's memory.
    void finish() override { picture_.luma.map(), picture_.chroma.map(); }

    Bracket exposures() override {
        for (int i = 0; i < 2; ++i) seen_[i] = host_copy(aligned_[i].luma, aligned_[i].chroma);
        return {seen_[0], host_frames_[1], seen_[1]};
    }
    Frame picture() override {
        finish();
        return host_picture_;
    }

  private:
    Engines& engines_;
    const Bracket host_frames_;
    const Nv12<uint8_t> host_picture_;
    const DeviceNv12<const uint8_t> frames_[3];
    const DeviceNv12<uint8_t> picture_;
    const std::array<DeviceNv12<uint8_t>, 2>& aligned_;   // the dark and the bright exposure
    Nv12Image seen_[2];                                   // `exposures`, in the host's memory
};
}

HdrTarget hdr_opencl(ko_qv_context* context) {
    require(context, "QV context not set");
    ko_qv_opencl_handler* const device = opencl_device(*context);
    if (!device) throw Error(KO_QV_ERR_GENERAL, "There is no OpenCL device.");
    return [engines = std::make_shared<Engines>(*device)](const Bracket& frames, Nv12<uint8_t> picture) {
        return std::make_unique<HdrOpencl>(*engines, frames, picture);
    };
}
