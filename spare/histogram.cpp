#include "spare/histogram.h"

#include <cstdlib>

#include "core/error.h"
#include "zel/image/threshold_stats/operations.h"

Histogram ko_qv_compute_histogram_subsampled(Plane<const uint8_t> plane) {
    Histogram histogram{};
    for (int y = 0; y + 1 < plane.height; y += 2)
        for (int x = 0; x + 1 < plane.width; x += 2) ++histogram[plane.row(y)[x]];
    return histogram;
}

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

// From `first` on
static int nearest_share(std::span<const uint32_t> shares, uint32_t share, int first) {
    const auto distance = [&](int level) { return std::abs(int64_t{shares[level]} - share); };
    int best = first;
    for (int level = first; level < int(shares.size()); ++level) {
        if (distance(level) < distance(best)) best = level;
        if (shares[level] >= share) break;
    }
    return best;
}
std::array<uint8_t, 256> ko_qv_histogram_match(const Distribution& from, const Distribution& to) {
    std::array<uint8_t, 256> matches;
    int match = 0;
    for (int level = 0; level < 256; ++level) matches[level] = match = nearest_share(to, from[level], match);
    return matches;
}
std::vector<int> ko_qv_histogram_match(const std::vector<uint32_t>& from, const std::vector<uint32_t>& to) {
    std::vector<int> matches;
    for (int match = 0; const uint32_t share : from)
        matches.push_back(match = nearest_share(to, share, match));
    return matches;
}
