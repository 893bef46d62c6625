#include "spare/warp_borders.h"

#include <algorithm>

WarpBorders warp_borders(ZelSize frame, const Motion& motion) {
    const auto [padded, margin] = ko_qv_warp_envelope_size(frame);
    const int right = padded.width - margin.x, bottom = padded.height - margin.y;
    const zel::Point origin{double(margin.x), double(margin.y)};
    const Motion from = moved_origin(motion, origin, origin);
    const zel::Point top_left = from(margin.x, margin.y), top_right = from(right, margin.y),
                     bottom_left = from(margin.x, bottom), bottom_right = from(right, bottom);
    const auto border = [](int beyond) { return std::max(beyond, 2) / 2 * 2 + 12; };
    // In single precision, where errors of rounding don't count as motion
    const auto before = [&](float position, int begin) {
        return position < begin ? border(begin - static_cast<int>(position)) : 10;
    };
    const auto after = [&](float position, int end) {
        return position > end ? border(static_cast<int>(position) - end) : 10;
    };
    return {before(std::min(top_left.y, top_right.y), margin.y),
            after(std::max(bottom_left.y, bottom_right.y), bottom),
            before(std::min(top_left.x, bottom_left.x), margin.x),
            after(std::max(top_right.x, bottom_right.x), right)};
}
