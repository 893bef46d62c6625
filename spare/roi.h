// Copies of regions of interest, which may reach beyond their plane
#pragma once
#include <algorithm>
#include <limits>

#include "core/image.h"
#include "zel/core/operation.h"

inline ZelRect widened(ZelRect r, int by) {
    return {r.x - by, r.y - by, r.width + 2 * by, r.height + 2 * by};
}

// What to see beyond a plane's edge: zelBorderReplicate, its last samples, or zelBorderConstant
struct Border {
    ZelBorderType type = zelBorderReplicate;
    uint8_t value = 0;
};

// A copy of a part that may reach beyond the plane, with samples of another type if need be. Values that
// these can't hold become the nearest ones.
template <class To, class From> Image<To> ko_qv_get_roi(Plane<From> plane, ZelRect part, Border border = {}) {
    const auto converted = [](From sample) {
        if constexpr (sizeof(To) < sizeof(From))
            return static_cast<To>(
                std::clamp<int>(sample, std::numeric_limits<To>::min(), std::numeric_limits<To>::max()));
        else
            return static_cast<To>(sample);
    };
    const bool constant = border.type == zelBorderConstant;
    const int begin = std::clamp(-part.x, 0, part.width);   // of the columns that the plane has
    const int end = std::clamp(plane.width - part.x, begin, part.width);
    Image<To> image({part.width, part.height});
    for (int y = 0; y < part.height; ++y) {
        const int source_y = std::clamp(part.y + y, 0, plane.height - 1);
        const From* const from = plane.row(source_y);
        To* const to = image->row(y);
        if (constant && source_y != part.y + y) {
            std::fill_n(to, part.width, static_cast<To>(border.value));
            continue;
        }
        std::fill_n(to, begin, constant ? static_cast<To>(border.value) : converted(from[0]));
        std::transform(from + part.x + begin, from + part.x + end, to + begin, converted);
        std::fill(to + end, to + part.width,
                  constant ? static_cast<To>(border.value) : converted(from[plane.width - 1]));
    }
    return image;
}
