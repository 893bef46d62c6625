#include "spare/histogram.h"

#include "core/error.h"
#include "core/histogram.h"
#include "zel/image/threshold_stats/operations.h"

std::vector<uint32_t> ko_qv_compute_histogram_16u(Plane<const uint16_t> plane, int bins, int lowest,
                                                  int end) {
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
    return {histogram.begin(), histogram.end()};
}

std::vector<uint32_t> ko_qv_histogram_cdf(std::vector<uint32_t> histogram, int bits) {
    make_shares(histogram, bits);
    return histogram;
}

std::vector<int> ko_qv_histogram_match(const std::vector<uint32_t>& from, const std::vector<uint32_t>& to) {
    std::vector<int> matches;
    for (int match = 0; const uint32_t share : from)
        matches.push_back(match = nearest_share(to, share, match));
    return matches;
}
