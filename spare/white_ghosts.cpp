#include "spare/white_ghosts.h"

#include "core/box.h"
#include "core/scale.h"
#include "engines/merge/ghost_map.h"
#include "platform/parallel.h"
#include "spare/laplacian_pyramid.h"

// 255 where anything is marked within `radius` samples
static Image<uint8_t> grown(const Image<uint8_t>& mask) {
    constexpr int radius = 5;
    Image<uint8_t> result(mask->size());
    parallel_for(mask->height, [&](int y) {
        const Image<int> rows({mask->width + 2 * radius, 2});
        int* const sums = rows->row(1);
        box_sums(*mask.operator->(), y, radius, rows->row(0), sums, [](int sample) { return sample; });
        for (int x = 0; x < mask->width; ++x) result->row(y)[x] = sums[x] ? 255 : 0;
    });
    return result;
}

void blend_white_ghosts(const View<const uint8_t>& reference, const WhiteGhosts& seen,
                        const View<uint8_t>& deghosted) {
    const ZelSize size = reference.size;
    Image<uint8_t> weights(size);
    const auto mark = [&](const auto& is_marked) {
        parallel_for(size.height, [&](int y) {
            for (int x = 0; x < size.width; ++x) weights->row(y)[x] = is_marked(x, y) ? 255 : 0;
        });
        weights = grown(weights);
    };
    mark([&](int x, int y) {
        return seen.frame.row(y)[x] < seen.white && seen.matched.row(y)[x] > seen.white;
    });
    mark([&](int x, int y) { return weights->row(y)[x] && seen.ghosts.row(y)[x] > 25; });
    const Image<uint8_t> soft(size), half({size.width / 2, size.height / 2});
    box_with_gain(weights, 4, 16, false, Arithmetic::whole_numbers, soft);
    ko_qv_resize_plane(soft, half, zelInterSuper);
    for (int i = 0; i < 3; ++i)
        pyramid_blend_8u_p1(reference.planes[i], deghosted.planes[i], i ? half : soft, {8, 5},
                            deghosted.planes[i]);
}
