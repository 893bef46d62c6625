// The steps of an HDR picture, which each target (the processor, an OpenCL device, ...) does in its own way
#pragma once
#include <array>
#include <functional>
#include <memory>

#include "core/histogram.h"
#include "engines/merge/chroma_blend.h"
#include "engines/merge/deghost_settings.h"
#include "engines/merge/luma_fusion.h"
#include "engines/registration/align.h"
#include "include/ko_qv.h"

// The dark, the middle and the bright exposure: the host's frames, their postviews, or what became of them.
// The middle one is the reference. Arrays of two are about the others: their entry i belongs to exposure
// 2 * i.
using Bracket = std::array<Frame, 3>;

// One picture in the making. The steps are called once, in this order, and throw where they fail. They may be
// queued: `finish` waits for them. Whatever happened, nothing runs any more once the destructor returns.
class HdrComposition {
  public:
    virtual ~HdrComposition() = default;
    virtual std::array<Histogram, 3> statistics(const Bracket& postviews) = 0;
    // Puts the dark and the bright exposure onto the middle one, which replaces those that moved too far.
    virtual std::array<GlobalMotion, 2> align(const std::array<Histogram, 3>& histograms) = 0;
    // Where something moved meanwhile, gives these two what the middle one shows, in their own brightness.
    virtual void deghost(const std::array<DeghostParams, 2>& params) = 0;
    // Makes the picture's luma of all three.
    virtual void fuse_luma(const LumaBlendSettings& settings) = 0;
    // Gives that brightness colours, and writes the luma that results.
    virtual void blend_chroma(const ChromaBlendSettings& settings, const GammaCurves& gamma) = 0;
    virtual void finish() {}   // the picture is complete, in the host's memory

    // What the steps have made so far
    virtual Bracket exposures() = 0;
    virtual Frame picture() = 0;
};

// Starts a picture. What one picture leaves for the next, such as memory or programs, is the target's own.
// The frames have the picture's size and are only read.
using HdrTarget =
    std::function<std::unique_ptr<HdrComposition>(const Bracket& frames, Nv12<uint8_t> picture)>;
HdrTarget hdr_cpu();
// On an OpenCL device. Its pictures have the built-in gamma curve, whatever the host's table says.
HdrTarget hdr_opencl(ko_qv_context* context);
// On the camera's image-processing unit. Needs a context with the host's functions for it, which must outlive
// the target. Pictures have at most ko_qv_warp_descr::most_columns; those of `size` find everything prepared.
HdrTarget hdr_ipu(const ko_qv_context* context, ZelSize size);
// As the unit composes, in its whole numbers, but on the processor. The same holds for the columns.
HdrTarget hdr_reference();
