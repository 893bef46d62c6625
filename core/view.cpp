#include "core/view.h"

PlaneShape plane_shape(Layout layout, int sample_size, ZelSize size, int plane) {
    constexpr struct {
        int planes, samples;   // samples: of a pixel in the first plane
    } layouts[] = {{1, 1}, {2, 1}, {3, 1}, {3, 1}, {1, 2}, {3, 1}, {1, 3}, {1, 4}, {1, 4}};
    const auto& [planes, samples] = layouts[static_cast<int>(layout)];
    const int64_t row = int64_t{size.width} * sample_size;
    if (plane >= planes) return {0, 0};
    if (plane == 0) return {row * samples, size.height};
    if (layout == Layout::nv12) return {size.width / 2 * 2 * int64_t{sample_size}, size.height / 2};
    if (layout == Layout::yuv420) return {size.width / 2 * int64_t{sample_size}, size.height / 2};
    return {row, size.height};
}
