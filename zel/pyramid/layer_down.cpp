#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <new>

#include "zel/core/memory.h"
#include "zel/pyramid/operations.h"

struct ZelPyramidLayerDownState {
    ZelSize largest;
    float rate;
    bool is_binomial;   // 1 4 6 4 1
    int64_t size;       // of the kernel
    int32_t* taps;      // add up to 8192
    int32_t* rows;      // of the source, as many as there are taps, smoothed along the row. Times 32
    int32_t* weights;   // of these rows
    int32_t* lines;     // two rows, smoothed both ways and as wide as the result. Times 8
};

static int64_t mirrored(int64_t i, int64_t size) {
    if (i >= 0 && i < size) return i;
    const int64_t period = std::max<int64_t>(1, 2 * (size - 1));
    i = std::abs(i) % period;
    return std::min(i, period - i);
}

// Interpolates between two of the samples that at(i) gives.
template <class At> static int32_t interpolated(const At& at, int64_t size, float position) {
    const int64_t i = static_cast<int64_t>(position);
    if (i + 1 >= size) return at(size - 1);
    const double share = position - static_cast<float>(i);
    return static_cast<int32_t>(at(i) * (1 - share) + (at(i + 1) * share + 0.5));
}

static void smooth_row(const ZelPyramidLayerDownState& state, const uint8_t* src, int64_t width,
                       int32_t* dst) {
    for (int64_t x = 0; x < width; ++x) {
        int64_t sum = 0;
        for (int64_t i = 0; i < state.size; ++i)
            sum += int64_t{state.taps[i]} * src[mirrored(x - state.size / 2 + i, width)];
        dst[x] = static_cast<int32_t>(sum >> 8);
    }
}

ZelStatus zelImgPyramidLayerDownCreate_8u_c1(ZelPyramidLayerDownState** state, ZelSize largest, float rate,
                                             const int16_t* kernel, int kernel_size, int mode) {
    if (!state || !kernel) return zelStsNullPtrErr;
    ZelSize reduced;
    if (const ZelStatus wrong = zelImgPyramidDownRoi(largest, &reduced, rate)) return wrong;
    if (mode != 2 || kernel_size < 3 || kernel_size % 2 == 0) return zelStsBadArgErr;

    // One block: the state, and behind it what it points to
    constexpr int64_t header = sizeof(ZelPyramidLayerDownState) / sizeof(int32_t);
    const int64_t size = kernel_size, width = largest.width, count = header + 2 * size + (size + 2) * width;
    int32_t* const block = count <= INT32_MAX ? zelVecMalloc_32s(static_cast<int>(count)) : nullptr;
    if (!block) return zelStsMemAllocErr;
    std::fill_n(block, count, 0);
    int32_t *const taps = block + header, *const weights = taps + size, *const rows = weights + size;

    int64_t sum = 0, weight = 0;
    for (int64_t i = 0; i < size; ++i) sum += taps[i] = kernel[std::min(i, size - 1 - i)];
    for (int64_t i = 0; i < size; ++i) {
        if (sum) taps[i] = static_cast<int32_t>(int64_t{taps[i]} * 16384 / sum >> 1);
        weight += std::abs(taps[i]);
    }
    if (weight > INT32_MAX) {   // rows wouldn't fit in 32 bits
        zelFree(block);
        return zelStsBadArgErr;
    }
    const bool is_binomial = size == 5 && kernel[0] == 1 && kernel[1] == 4 && kernel[2] == 6;
    *state = new (block)
        ZelPyramidLayerDownState{largest, rate, is_binomial, size, taps, rows, weights, rows + size * width};
    const bool is_symmetric = std::equal(kernel, kernel + size / 2, std::reverse_iterator(kernel + size));
    return is_symmetric ? zelStsNoErr : zelStsSymKernelExpected;
}

ZelStatus zelImgPyramidLayerDown_8u_c1(const uint8_t* src, int src_step, ZelSize src_roi, uint8_t* dst,
                                       int dst_step, ZelSize dst_roi, ZelPyramidLayerDownState* state) {
    if (!src || !dst || !state) return zelStsNullPtrErr;
    ZelSize wanted;
    if (const ZelStatus wrong = zelImgPyramidDownRoi(src_roi, &wanted, state->rate)) return wrong;
    if (src_step < src_roi.width || dst_step < dst_roi.width) return zelStsStepErr;
    if (src_roi.width > state->largest.width || src_roi.height > state->largest.height ||
        dst_roi.width != wanted.width || dst_roi.height != wanted.height)
        return zelStsSizeErr;

    const int64_t width = src_roi.width, height = src_roi.height, size = state->size;
    const bool halves = state->rate > 1.99998 && state->rate < 2.00002 && wanted.width == (width + 1) / 2 &&
                        wanted.height == (height + 1) / 2;
    const float rate = halves ? 2 : state->rate;
    // Halving with five taps gives whole numbers at once, and rounds up from a quarter if it isn't binomial.
    const bool is_whole = halves && size == 5;
    const int64_t rounding = !is_whole ? 1 << 14 : state->is_binomial ? 1 << 17 : 3 << 16;

    const auto smoothed = [&](int64_t x) {
        int64_t sum = rounding;
        for (int64_t i = 0; i < size; ++i) sum += int64_t{state->weights[i]} * state->rows[i * width + x];
        return std::clamp<int64_t>(is_whole ? sum >> 18 << 3 : sum >> 15, INT16_MIN, INT16_MAX);
    };
    int64_t next_row = 0, next_line = 0;
    for (int64_t y = 0; y < wanted.height; ++y) {
        for (; next_line < std::min(static_cast<int64_t>(y * rate) + 2, height); ++next_line) {
            const int64_t top = next_line - size / 2;
            for (; next_row < std::min(top + size, height); ++next_row)
                smooth_row(*state, src + next_row * src_step, width, state->rows + next_row % size * width);
            std::fill_n(state->weights, size, 0);
            for (int64_t i = 0; i < size; ++i)
                state->weights[mirrored(top + i, height) % size] += state->taps[i];
            for (int64_t x = 0; x < wanted.width; ++x)
                state->lines[next_line % 2 * width + x] = interpolated(smoothed, width, x * rate);
        }
        for (int64_t x = 0; x < wanted.width; ++x) {
            const auto line = [&](int64_t i) { return state->lines[i % 2 * width + x]; };
            const int32_t eighths = interpolated(line, height, y * rate);
            dst[y * dst_step + x] = static_cast<uint8_t>(std::clamp((eighths + 4) >> 3, 0, 255));
        }
    }
    return zelStsNoErr;
}

ZelStatus zelImgPyramidLayerDownFree_8u_c1(ZelPyramidLayerDownState* state) {
    if (!state) return zelStsNullPtrErr;
    zelFree(state);
    return zelStsNoErr;
}
