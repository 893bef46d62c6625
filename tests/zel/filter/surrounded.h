// A region of an image, and what a filter may read around it, on a heap block without a byte to spare.
#pragma once
#include <vector>

#include "tests/support/noise.h"

template <class Sample> class Surrounded {
  public:
    // The window of a pixel begins at (left, top) from it.
    Surrounded(ZelSize roi, ZelSize window, int left, int top, Noise& random)
        : width_(roi.width + window.width - 1),
          left_(left),
          top_(top),
          samples_(size_t(width_) * (roi.height + window.height - 1)) {
        for (Sample& sample : samples_) sample = random.sample<Sample>();
    }

    int step() const { return width_ * int{sizeof(Sample)}; }
    Sample* region() {
        return zel::byte_offset(samples_.data(), -(int64_t{top_} * step() + left_ * int64_t{sizeof(Sample)}));
    }
    Sample& at(int x, int y) { return samples_[size_t(y - top_) * width_ + (x - left_)]; }

  private:
    int width_, left_, top_;
    std::vector<Sample> samples_;
};

inline int between(int least, int most, Noise& random) {
    return least + int(random.sample<uint32_t>() % (most - least + 1));
}
