#include "core/histogram.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <utility>

#include "core/vector_code.h"
#include "platform/parallel.h"
#include "zel/image/threshold_stats/operations.h"

Histogram ko_qv_compute_histogram(Plane<const uint8_t> plane) {
    Histogram histogram;
    zel::count_bytes(plane.data, plane.stride, plane.size(), histogram.data());
    return histogram;
}

template <class Counts> Counts ko_qv_histogram_cdf(const Counts& histogram, int bits) {
    const uint64_t total =
        std::max(std::accumulate(histogram.begin(), histogram.end(), uint64_t{0}), uint64_t{1});
    Counts shares = histogram;
    uint64_t count = 0;
    for (auto& level : shares) {
        count += level;
        level = static_cast<uint32_t>(count * ((uint64_t{1} << bits) - 1) / total);
    }
    return shares;
}
template Distribution ko_qv_histogram_cdf(const Histogram&, int);
template std::vector<int> ko_qv_histogram_cdf(const std::vector<int>&, int);

// From `first` on, in steps of 1 or -1, until `count` samples are gathered.
static void gather(Histogram& histogram, int first, int step, uint32_t count) {
    uint32_t gathered = 0;
    int level = first;
    for (; gathered < count && level + step >= 0 && level + step < 256; level += step)
        gathered += std::exchange(histogram[level], 0);
    histogram[level] += gathered;
}

void ko_qv_histogram_clip_tails(Histogram& a, Histogram& b, int dark, int bright) {
    const auto tail = [&](int first, int end) {
        const auto count = [&](const Histogram& h) {
            return std::accumulate(h.begin() + first, h.begin() + end, uint32_t{0});
        };
        return std::max(count(a), count(b));
    };
    const uint32_t darkest = tail(0, dark);
    gather(a, 0, 1, darkest);
    gather(b, 0, 1, darkest);
    const uint32_t brightest = tail(bright + 1, 256);
    gather(a, 255, -1, brightest);
    gather(b, 255, -1, brightest);
}

template <class Shares, class Levels>
static Levels matched(const Shares& from, const Shares& to, Levels matches) {
    size_t best = 0;
    auto match = matches.begin();
    for (const int64_t share : from) {
        const auto distance = [&](size_t i) { return std::abs(to[i] - share); };
        for (size_t i = best; i < to.size(); ++i) {
            if (distance(i) < distance(best)) best = i;
            if (to[i] >= share) break;
        }
        *match++ = static_cast<typename Levels::value_type>(best);
    }
    return matches;
}
std::array<uint8_t, 256> ko_qv_histogram_match(const Distribution& from, const Distribution& to) {
    return matched(from, to, std::array<uint8_t, 256>());
}
std::vector<int> ko_qv_histogram_match(const std::vector<int>& from, const std::vector<int>& to) {
    return matched(from, to, from);
}

void map_levels(Plane<const uint8_t> src, const std::array<uint8_t, 256>& levels, Plane<uint8_t> dst) {
    parallel_for(dst.height, [&](int y) { look_up(levels, src.row(y), dst.row(y), dst.width); });
}
