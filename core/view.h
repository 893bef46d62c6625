// Pictures that somebody else owns.
#pragma once
#include "zel/core/types.h"

template <class Sample> struct Plane {
    Sample* data;
    int width, height;   // in samples
    int stride;          // in bytes, often more than a row needs

    Sample* row(int y) const { return zel::byte_offset(data, int64_t{y} * stride); }
    ZelSize size() const { return {width, height}; }
    operator Plane<const Sample>() const { return {data, width, height, stride}; }
};

// Luma, and at half its size (rounded down) colour: U and V in turns, so that a row has twice as many
// samples.
template <class Sample> struct Nv12 {
    Plane<Sample> luma, chroma;

    operator Nv12<const Sample>() const { return {luma, chroma}; }
};
