#include "spare/exposure_weights.h"

#include <cstring>

#include "core/dump.h"
#include "core/numbers.h"
#include "platform/parallel.h"

std::array<Image<uint16_t>, 3> ko_qv_weights_compute(Plane<const uint8_t> dark, Plane<const uint8_t> middle,
                                                     PyramidShape shape, const ExposureWeights& weights) {
    const ZelSize size = packed_size(middle.size(), shape);
    const Image<uint8_t> pyramids[] = {Image<uint8_t>(size), Image<uint8_t>(size)};
    for (const Image<uint8_t>& pyramid : pyramids)   // there are gaps between levels
        memset(pyramid->data, 0, size_t(pyramid->stride) * size.height);
    ko_qv_build_gaussian_pyramid(dark, shape, pyramids[0]);
    ko_qv_build_gaussian_pyramid(middle, shape, pyramids[1]);

    std::array<Image<uint16_t>, 3> result{Image<uint16_t>(size), Image<uint16_t>(size),
                                          Image<uint16_t>(size)};
    parallel_for(size.height, [&](int y) {
        for (int x = 0; x < size.width; ++x) {
            const int of_dark = weights.dark[pyramids[0]->row(y)[x]],
                      of_middle = weights.middle[pyramids[1]->row(y)[x]];
            result[0]->row(y)[x] = of_dark;
            result[1]->row(y)[x] = rounded<13>(of_middle * (8191 - of_dark));
            result[2]->row(y)[x] = 8191 - of_middle;
        }
    });
    for (int i = 0; i < 3; ++i)
        ko_qv_log_pgm_frame(("luma_weight_" + std::to_string(i)).c_str(), result[i], 5);
    return result;
}
