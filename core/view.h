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
