// NV12 pictures for tests, and made-up ones to fill them.
#pragma once
#include <functional>

#include "core/image.h"
#include "scenes/scene.h"

template <class Sample> bool operator==(const Image<Sample>& a, const Image<Sample>& b) {
    for (int y = 0; y < a->height; ++y)
        if (!std::equal(a->row(y), a->row(y) + a->width, b->row(y))) return false;
    return a->width == b->width && a->height == b->height;
}

template <class Sample>
Image<Sample> picture_of(ZelSize size, const std::function<Sample(int x, int y)>& formula) {
    Image<Sample> image(size);
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) image->row(y)[x] = formula(x, y);
    return image;
}

Nv12Image rendered(ZelSize size, const Shot& shot, const std::function<Rgb(double x, double y)>& colour);
Nv12Image flat(ZelSize size, uint8_t value);
// A part of the still life, with noise.
Nv12Image still_life(ZelSize size, float noise, uint32_t seed, double ball_x = -1000);
