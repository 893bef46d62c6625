// A region of an image and what a filter may read around it, on a heap block without a byte to spare.
#pragma once
#include <vector>

#include "tests/support/noise.h"

template <class Sample> class Surrounded {
  public:
    // Columns and rows beside the region; below 0 where not even all of the region may be read
    struct Margins {
        int left, top, right, bottom;
    };
    Surrounded(ZelSize roi, Margins margins, Noise& random)
        : width_(roi.width + margins.left + margins.right),
          left_(margins.left),
          top_(margins.top),
          samples_(size_t(width_) * (roi.height + margins.top + margins.bottom)) {
        for (Sample& sample : samples_) sample = random.sample<Sample>();
    }

    int step() const { return width_ * int{sizeof(Sample)}; }
    Sample* region() {
        return zel::byte_offset(samples_.data(), int64_t{top_} * step() + left_ * int64_t{sizeof(Sample)});
    }
    Sample& at(int x, int y) { return samples_[size_t(y + top_) * width_ + (x + left_)]; }
    const std::vector<Sample>& samples() const { return samples_; }

  private:
    int width_, left_, top_;
    std::vector<Sample> samples_;
};

inline int between(int least, int most, Noise& random) {
    return least + int(random.sample<uint32_t>() % (uint32_t(most - least) + 1));
}
