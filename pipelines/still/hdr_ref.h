// HDR as the camera's image-processing unit composes it, computed on the host: what the unit's programs have
// to give.
#pragma once
#include "engines/registration/warp_descr.h"
#include "pipelines/still/hdr_cpu.h"

class HdrReference : public HdrCpu {
  public:
    // With a unit, frames are warped in its blocks; without one by their exact motions.
    HdrReference(const ko_qv_context* context, const ko_qv_acceleration_api* warping_unit,
                 const Bracket& frames, Nv12<uint8_t> picture);
    // Whole frames are counted, not postviews.
    std::array<Histogram, 3> statistics(const Bracket&) override { return luma_histograms(frames_); }
    std::array<GlobalMotion, 2> align(const std::array<Histogram, 3>& histograms) override;

  private:
    const ko_qv_acceleration_api* const warping_unit_;
    std::array<ko_qv_warp_descr, 2> grids_;
};
