// HDR on the processor
#pragma once
#include "pipelines/still/hdr_target.h"

// The first steps, which the OpenCL target leaves to the processor, too
std::array<Histogram, 3> luma_histograms(const Bracket& pictures);
std::array<GlobalMotion, 2> fit_bracket(const Bracket& frames, const std::array<Histogram, 3>& histograms);

class HdrCpu : public HdrComposition {
  public:
    // HdrReference, which derives from it, computes in whole numbers.
    HdrCpu(const Bracket& frames, Nv12<uint8_t> picture,
           Arithmetic arithmetic = Arithmetic::single_precision);
    std::array<Histogram, 3> statistics(const Bracket& postviews) override {
        return luma_histograms(postviews);
    }
    std::array<GlobalMotion, 2> align(const std::array<Histogram, 3>& histograms) override;
    void deghost(const std::array<DeghostParams, 2>& params) override;
    void fuse_luma(const LumaBlendSettings& settings) override;
    void blend_chroma(const ChromaBlendSettings& settings, const GammaCurves& gamma) override;
    Bracket exposures() override { return {aligned_[0], frames_[1], aligned_[1]}; }
    Frame picture() override { return picture_; }

  protected:
    const Bracket frames_;
    const Nv12<uint8_t> picture_;
    std::array<Nv12Image, 2> aligned_;   // the dark and the bright exposure; none before `align` warps them

  private:
    const Arithmetic arithmetic_;
};
