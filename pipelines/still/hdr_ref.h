// HDR as the camera's image-processing unit composes it, computed on the processor: what the unit's programs
// have to give.
#pragma once
#include "pipelines/still/hdr_cpu.h"

class HdrReference : public HdrCpu {
  public:
    HdrReference(const Bracket& frames, Nv12<uint8_t> picture)
        : HdrCpu(frames, picture, Arithmetic::whole_numbers) {}
    // Whole frames are counted, not postviews.
    std::array<Histogram, 3> statistics(const Bracket&) override { return luma_histograms(frames_); }
    std::array<GlobalMotion, 2> align(const std::array<Histogram, 3>& histograms) override;
};
