// Reproducible noise: the same seed gives the same samples everywhere.
#pragma once
#include <random>
#include <type_traits>

#include "core/image.h"

class Noise {
  public:
    explicit Noise(uint32_t seed = 1) : bits_(seed) {}

    // Integers use their whole range, floating-point numbers -1000 to 1000.
    template <class Sample> Sample sample() {
        if constexpr (std::is_floating_point_v<Sample>)
            return static_cast<Sample>((static_cast<double>(bits_()) / UINT32_MAX - 0.5) * 2000);
        else
            return static_cast<Sample>(bits_());
    }

  private:
    std::mt19937 bits_;
};

template <class Sample> Image<Sample> noise(ZelSize size, uint32_t seed = 1) {
    Image<Sample> image(size);
    Noise random(seed);
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) image->row(y)[x] = random.sample<Sample>();
    return image;
}
