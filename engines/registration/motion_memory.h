// Remembers which blocks of the last pairs didn't move with the camera. They count less when the next motion
// is found.
#pragma once
#include <span>

#include "core/image.h"

// How far a spot of the long exposure has moved in the short one, in half pixels
struct HalfPixels {
    int x, y;
};

struct Face {
    int left, top, right, bottom;   // in pixels, the last ones included
};

// Calls `body` for the blocks that have a vote: all but the outermost ones.
template <class Body> void for_inner_blocks(ZelSize blocks, const Body& body) {
    for (int y = 1; y < blocks.height - 1; ++y)
        for (int x = 1; x < blocks.width - 1; ++x) body(x, y);
}

class MotionMemory {
  public:
    explicit MotionMemory(ZelSize blocks);

    // Goes on to the next pair. Blocks on faces are distrusted.
    void follow(HalfPixels last_motion, std::span<const Face> faces = {});
    float trust(int x, int y) const { return std::min(fast_->row(y)[x], slow_->row(y)[x]); }

    // Its owner fills this in after each pair: 1 for blocks that moved with the camera, 0 for others.
    const Image<float> agreed;

  private:
    const Image<float> fast_, slow_;   // the former forgets sooner
};

struct TrustSteps {
    float down, up;   // per pair
};
struct MemorySteps {
    TrustSteps fast, slow;
};
MemorySteps steps_after(HalfPixels motion);
float moved_towards(float goal, float value, TrustSteps steps);
// Between four blocks. `outside` where one of them lies beyond the edge.
float between_blocks(Plane<const float> map, float x, float y, float outside);
