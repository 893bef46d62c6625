// A picture at several sizes, each half of the one before.
#pragma once
#include <vector>

#include "core/image.h"

// Half as large in each direction, smoothed by 1 2 1. An odd side is rounded up or down, as dst has it.
void ko_qv_downscale_2x(Plane<const uint8_t> src, Plane<uint8_t> dst);

// Where the levels of a pyramid lie in one buffer
enum class PyramidPlacement {
    packed,   // with the picture itself, in a frame of 3/2 its height: for the image-processing unit
    packed_rounded_up,   // the same for levels of 5 taps, whose odd sides are rounded up
    side_by_side,        // from the second one on, their columns at multiples of 64 bytes: for HDR's luma
    compact              // from the second one on
};
struct PyramidLayout {
    std::vector<ZelRect> levels;   // from the second one on
    ZelSize buffer;
};
PyramidLayout pyramid_layout(ZelSize picture, int levels, PyramidPlacement placement);

// How many levels HDR's luma is fused by.
int ko_qv_pyr_get_depth(ZelSize picture);

// Writes the packed pyramid of a picture. `frame` is as wide, and half as high again. With `tones`, the
// pyramid shows each level of the picture as another one.
void ko_qv_build_multires_pyramid(Plane<const uint8_t> picture, int levels, Plane<uint8_t> frame,
                                  const std::array<uint8_t, 256>* tones = nullptr);

// A picture and its halvings. The first level is the picture itself, which must outlive the pyramid.
class Pyramid {
  public:
    Pyramid(Plane<const uint8_t> picture, int levels);
    // A packed one, which must outlive this
    Pyramid(Plane<const uint8_t> frame, ZelSize picture, int levels);

    int levels() const { return static_cast<int>(levels_.size()); }
    Plane<const uint8_t> level(int i) const { return levels_[i]; }

  private:
    Image<uint8_t> smaller_;
    std::vector<Plane<const uint8_t>> levels_;
};
