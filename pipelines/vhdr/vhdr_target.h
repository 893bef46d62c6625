// Where pairs of exposures are composed.
#pragma once
#include <functional>
#include <memory>
#include <span>

#include "core/image.h"
#include "engines/enhance/tone_mapping.clh"
#include "engines/merge/video_merge.clh"
#include "engines/registration/block_motion.h"
#include "engines/registration/motion_memory.h"

struct ExposurePair {
    Nv12<const uint16_t> short_one, long_one;
};
struct VideoPicture {
    Plane<uint16_t> luma, u, v;
};

// A level of the pyramids that motion is searched in. Level 1 has the size of the frames; each further one
// half of that, rounded up.
inline ZelSize size_of_level(ZelSize frame, int level) {
    for (; level > 1; --level) frame = {(frame.width + 1) / 2, (frame.height + 1) / 2};
    return frame;
}
// The size of a map of ghosts
inline ZelSize ghost_map(ZelSize blocks) {
    return {(blocks.width + ghost_blocks - 1) / ghost_blocks, (blocks.height + ghost_rows - 1) / ghost_rows};
}
inline constexpr int finest_level = 2, coarsest_level = 6;

// One picture in the making. The steps are called once, in this order, and throw where they fail. They may be
// queued: `finish` waits for them. Whatever happened, nothing runs any more once the destructor returns.
class VhdrComposition {
  public:
    virtual ~VhdrComposition() = default;
    virtual void build_pyramids(float exposure_ratio) = 0;
    // Where the blocks of the long exposure's level are in the short one's, as often as needed
    virtual void find_blocks(int level, std::span<const BlockVector> predictions,
                             std::span<BlockVector> found) = 0;
    virtual Plane<const uint8_t> long_level(int level) = 0;   // of the long exposure; stays until `merge`
    // Aligns both exposures and finds what moved by itself. `map_tones` blends them on its way.
    virtual void merge(HalfPixels motion, const MergeLimits& limits) = 0;
    virtual void map_tones(const ToneCurves& curves) = 0;
    virtual void finish() {}   // the picture is complete, in the host's memory

    virtual std::array<Plane<const uint16_t>, 3> merged() = 0;   // red, green and blue, for dumps alone
};

// Starts a picture. What one picture leaves for the next, such as memory or programs, is the target's own.
using VhdrTarget =
    std::function<std::unique_ptr<VhdrComposition>(const ExposurePair& frames, const VideoPicture& picture)>;
VhdrTarget vhdr_host();
VhdrTarget vhdr_opencl(struct ko_qv_context& context, ZelSize frame);
// Without an accelerator, a kernel searches.
class MotionAccelerator;
VhdrTarget vhdr_opencl(struct ko_qv_opencl_handler& device, ZelSize frame,
                       std::unique_ptr<MotionAccelerator> accelerator);
