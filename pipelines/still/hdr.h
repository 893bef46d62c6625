// HDR: a dark, a middle and a bright exposure become one picture that looks like the middle one.
#pragma once
#include <array>
#include <memory>
#include <optional>
#include <span>

#include "core/histogram.h"
#include "core/image.h"
#include "engines/merge/chroma_blend.h"
#include "engines/merge/deghost_settings.h"
#include "engines/merge/luma_fusion.h"
#include "engines/registration/motion.h"
#include "include/ko_qv.h"

// Tuning record 708: a number of 16 bits, then bytes
struct HdrTuning {
    int hdr_level = 1;   // 0: the middle exposure is the result
    int dg_luma_thr = 145, dg_chroma_thr = 145;
    int luma_highlights = 255, luma_mid_tones = 153, luma_shadows = 153, luma_sharpness = 0;
    int chroma_highlights_sat = 195, chroma_transient_width = 95;
};
HdrTuning hdr_tuning_from(const ko_qv_binary_data* container);

using Frame = Nv12<const uint8_t>;

// What one exposure of a pair brings to the fit. The distribution evens out how bright it is.
struct FitInput {
    Plane<const uint8_t> luma;
    Distribution distribution;
};

// What each target does in its own way; this is the processor's. All throw where they fail.
class HdrStages {
  public:
    virtual ~HdrStages() = default;
    virtual std::array<Histogram, 3> statistics(std::span<const Frame, 3> postviews);
    virtual std::optional<Motion> fit(const FitInput& reference, const FitInput& frame);
    virtual void warp(Frame frame, const Motion& motion, Nv12<uint8_t> out);
    virtual void deghost(Frame reference, const DeghostParams& params, Nv12<uint8_t> frame);
    virtual void fuse_luma(const Exposures& exposures, const LumaBlendSettings& settings, Plane<uint8_t> out);
    virtual void blend_chroma(std::span<const Frame, 3> exposures, const ChromaBlendSettings& settings,
                              const GammaCurves& gamma, Nv12<uint8_t> picture);
};

struct ko_qv_hdr {
    ko_qv_hdr(std::unique_ptr<HdrStages> stages, const HdrTuning& tuning);

    // The middle exposure is the reference. All frames have the picture's size.
    void compose(std::span<const Frame, 3> frames, std::span<const Frame, 3> postviews,
                 std::span<const uint16_t> gamma, Nv12<uint8_t> picture);

    const bool bypass;

  private:
    std::array<std::optional<Motion>, 2> align(std::span<const Frame, 3> frames,
                                               std::span<const Frame, 3> postviews);

    const std::unique_ptr<HdrStages> stages_;
    const DeghostSettings deghost_[2];   // of the dark and the bright exposure
    const LumaBlendSettings luma_;
    const ChromaBlendSettings chroma_;
};
