// Where pairs of exposures are composed.
#pragma once
#include <functional>
#include <memory>

#include "core/image.h"
#include "engines/enhance/tone_curves.clh"
#include "engines/merge/merge_limits.clh"
#include "engines/registration/motion_search.h"

struct ExposurePair {
    Nv12<const uint16_t> short_one, long_one;
};
struct VideoPicture {
    Plane<uint16_t> luma, u, v;
};

// One picture in the making. The steps are called once, in this order, and throw where they fail. Between the
// first two, the pyramids can be searched. Steps may be queued: `finish` waits for them. Whatever happened,
// nothing runs any more once the destructor returns.
class VhdrComposition : public VideoPyramids {
  public:
    virtual void build_pyramids(float exposure_ratio) = 0;
    // Puts the short exposure onto the long one, and finds what moved by itself.
    virtual void align(HalfPixels motion, const MergeLimits& limits) = 0;
    virtual void merge_and_map_tones(const ToneCurves& curves) = 0;
    virtual void finish() {}   // the picture is complete, in the host's memory

    virtual std::array<Plane<const uint16_t>, 3> merged() = 0;   // red, green and blue, for dumps alone
};

// Starts a picture. What one picture leaves for the next, such as memory or programs, is the target's own.
using VhdrTarget =
    std::function<std::unique_ptr<VhdrComposition>(const ExposurePair& frames, const VideoPicture& picture)>;
VhdrTarget vhdr_cpu();
VhdrTarget vhdr_opencl(struct ko_qv_context& context, ZelSize frame);
