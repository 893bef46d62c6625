// Pictures that differ tell a test where: "147 instead of 148 at 53, 0".
#pragma once
#include <gtest/gtest.h>

#include "core/image.h"
#include "scenes/burst.h"

template <class Sample>
testing::AssertionResult same_samples(Plane<const Sample> found, Plane<const Sample> expected) {
    if (found.width != expected.width || found.height != expected.height)
        return testing::AssertionFailure() << found.width << " x " << found.height << " instead of "
                                           << expected.width << " x " << expected.height;
    for (int y = 0; y < found.height; ++y)
        for (int x = 0; x < found.width; ++x)
            if (found.row(y)[x] != expected.row(y)[x])
                return testing::AssertionFailure() << +found.row(y)[x] << " instead of "
                                                   << +expected.row(y)[x] << " at " << x << ", " << y;
    return testing::AssertionSuccess();
}

template <class Sample>
testing::AssertionResult same_samples(const Image<Sample>& found, const Image<Sample>& expected) {
    return same_samples<Sample>(Plane<const Sample>(found), Plane<const Sample>(expected));
}

inline testing::AssertionResult same_samples(const Nv12Image& found, const Nv12Image& expected) {
    const testing::AssertionResult luma = same_samples(found.luma, expected.luma);
    return luma ? same_samples(found.chroma, expected.chroma) << " in colour" : luma;
}

// Rows of colour count on from those of luma.
inline testing::AssertionResult same_samples(const ko_frame& found, const std::vector<uint8_t>& expected) {
    const std::vector<uint8_t> bytes = pixels(found);
    if (bytes.size() != expected.size())
        return testing::AssertionFailure() << bytes.size() << " samples instead of " << expected.size();
    const int width = found.width / 2 * 2, rows = found.height + found.height / 2;
    return same_samples<uint8_t>({bytes.data(), width, rows, width}, {expected.data(), width, rows, width});
}
inline testing::AssertionResult same_samples(const ko_frame& found, const ko_frame& expected) {
    return same_samples(found, pixels(expected));
}
