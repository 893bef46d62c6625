#include <algorithm>
#include <cmath>

#include "zel/vector/operations.h"

// Which of -0 and +0 comes first is up to the steps of the sort, so these are fixed.
namespace {
struct Range {
    float *first, *last;
    int64_t size() const { return last - first + 1; }
};
}

static void sort_few(Range range) {
    for (; range.last > range.first; --range.last)
        std::swap(*std::max_element(range.first, range.last + 1), *range.last);
}

// Moves the elements around the middle one of three. What remains between the two parts is in its place.
static void split(Range range, Range& low, Range& high) {
    const auto [first, last] = range;
    float* const middle = first + range.size() / 2;
    if (*last < *first) std::swap(*first, *last);
    if (*middle > *last) std::swap(*middle, *last);
    if (*first > *middle) std::swap(*first, *middle);
    const float pivot = *middle;

    float *i = first + 1, *j = last;
    while (true) {
        while (i < j && pivot >= *i) ++i;
        while (j > i && *j > pivot) --j;
        if (i >= j) break;
        std::swap(*i++, *j--);
    }
    while (i > first && *i >= pivot) --i;
    while (j < last && pivot >= *j) ++j;
    low = {first, i};
    high = {j, last};
}

static void sort(Range range) {
    while (range.size() > 9) {
        Range low, high;
        split(range, low, high);
        const bool low_is_smaller = low.size() < high.size();
        sort(low_is_smaller ? low : high);   // so that calls nest no deeper than log2 of the size
        range = low_is_smaller ? high : low;
    }
    sort_few(range);
}

ZelStatus zelVecSortAscend_32f_i(float* src_dst, int len) {
    if (!src_dst) return zelStsNullPtrErr;
    if (len < 1) return zelStsSizeErr;
    float* const end = std::partition(src_dst, src_dst + len, [](float x) { return !std::isnan(x); });
    sort({src_dst, end - 1});
    return zelStsNoErr;
}
