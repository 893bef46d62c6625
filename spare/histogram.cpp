#include "spare/histogram.h"

#include "core/error.h"
#include "zel/image/threshold_stats/operations.h"

std::vector<int> ko_qv_compute_histogram_16u(Plane<const uint16_t> plane, int bins, int lowest, int end) {
    const int levels = bins + 1;
    const float lower = static_cast<float>(lowest), upper = static_cast<float>(end);
    int spec_size, buffer_size;
    check(zelImgHistogramGetSize(zelDataType16u, plane.size(), &levels, 1, 1, &spec_size, &buffer_size));
    std::vector<uint8_t> spec_memory(spec_size), buffer(buffer_size);
    ZelHistogramSpec* const spec = reinterpret_cast<ZelHistogramSpec*>(spec_memory.data());
    check(zelImgHistogramUniformInit(zelDataType16u, &lower, &upper, &levels, 1, spec));
    std::vector<int> histogram(bins);
    check(zelImgHistogram_16u_c1(plane.data, plane.stride, plane.size(), histogram.data(), spec,
                                 buffer.data()));
    return histogram;
}
