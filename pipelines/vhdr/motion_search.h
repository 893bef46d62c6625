// How the camera moved between the exposures of a pair: blocks are searched from coarse to fine, and vote.
#pragma once
#include "engines/registration/motion_vote.h"
#include "pipelines/vhdr/vhdr_target.h"

class MotionSearch {
  public:
    explicit MotionSearch(ZelSize frame);
    HalfPixels find(VhdrComposition& pair, const MotionTuning& tuning);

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
