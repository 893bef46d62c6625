// How the camera moved between the exposures of a pair: blocks are searched from coarse to fine, and vote.
#pragma once
#include "engines/registration/motion_vote.h"

// The levels that are searched, each half the size of the one before, rounded up. Level 1 would be the frame.
inline constexpr int finest_level = 2, coarsest_level = 6;
ZelSize size_of_level(ZelSize frame, int level);

// Both exposures on all levels, with the same brightness, wherever they are
class VideoPyramids {
  public:
    virtual ~VideoPyramids() = default;
    // Where the blocks of the long exposure's level are in the short one's
    virtual void find_blocks(int level, std::span<const BlockVector> predictions,
                             std::span<BlockVector> found) = 0;
    // A level of the long exposure, until the search is over
    virtual Plane<const uint8_t> long_level(int level) = 0;
};

class MotionSearch {
  public:
    explicit MotionSearch(ZelSize frame);
    HalfPixels find(VideoPyramids& pair, const MotionTuning& tuning);

  private:
    const ZelSize frame_, blocks_;
    MotionMemory memory_;
    bool was_clear_ = true;
    HalfPixels last_{};
};

// Predicts each block of a level from the blocks of the next coarser one.
std::vector<BlockVector> predicted(const std::vector<BlockVector>& coarser, ZelSize coarser_blocks,
                                   ZelSize blocks);
// Vectors that strayed too far from their prediction return to it.
void return_strays(const std::vector<BlockVector>& predictions, std::vector<BlockVector>& vectors);
