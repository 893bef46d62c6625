#pragma once
#include <vector>

#include "core/image.h"

// Half as large in each direction, rounded down, smoothed by 1 2 1.
void ko_qv_downscale_2x(Plane<const uint8_t> src, Plane<uint8_t> dst);

// A picture and its halvings. The first level is the picture itself, which must outlive the pyramid.
class Pyramid {
  public:
    Pyramid(Plane<const uint8_t> picture, int levels);

    int levels() const { return static_cast<int>(smaller_.size()) + 1; }
    Plane<const uint8_t> level(int i) const { return i ? Plane<const uint8_t>(smaller_[i - 1]) : picture_; }

  private:
    Plane<const uint8_t> picture_;
    std::vector<Image<uint8_t>> smaller_;
};
