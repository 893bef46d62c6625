#include "engines/merge/mfnr.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <vector>

#include "core/box.h"
#include "core/convert.h"
#include "core/dump.h"
#include "core/vector_code.h"
#include "engines/enhance/block_noise.clh"
#include "engines/enhance/guided_filter.h"
#include "engines/merge/blend.h"
#include "engines/merge/noise_groups.h"
#include "platform/parallel.h"

namespace {
constexpr int one = 8192;   // a weight of 1
// one * e^-i, for frames that differ more and more
constexpr int falling[] = {one, 3014, 1109, 408, 150, 55, 20, 7, 3, 1, 0};
// In maps of ghosts, a block with this value is averaged of all frames, and one with 0 is the first one's
// alone.
constexpr int no_ghost = 128;

// Adds how much each block in a row differs, with one more pixel above and to the left. Luma counts by its
// mean squared difference, noise included, as the settings expect. So that the colours' noise doesn't count
// as motion, too, their differences are averaged before they are squared. A warped frame lacks half a level.
// `columns` is memory for a row of whole blocks and `channels` more.
template <int channels> VECTOR_CODE void add_difference(Plane<const uint8_t> reference,
                                                        Plane<const uint8_t> frame, int row, int lacking,
                                                        int* columns, std::span<double> differences) {
    constexpr int side = noise_block / channels, samples = (side + 1) * (side + 1);
    const size_t count = differences.size() * noise_block + channels;
    std::fill_n(columns, count, 0);
    int* const column = columns + channels;
    for (int y = row * side - 1; y < (row + 1) * side; ++y) {
        const uint8_t *const a = reference.nearest_row(y), *const b = frame.nearest_row(y);
        for (int x = 0; x < frame.width; ++x) {
            const int16_t halves = 2 * (a[x] - b[x]) - lacking;
            // No sample of luma decides alone.
            column[x] += channels == 1 ? std::min(halves * halves, 4 * INT16_MAX) : halves;
        }
    }
    std::copy_n(column, channels, columns);
    for (size_t x = frame.width + channels; x < count; ++x) columns[x] = columns[x - channels];
    for (size_t i = 0; i < differences.size(); ++i)
        for (int k = 0; k < channels; ++k) {
            int sum = 0;
            for (int x = 0; x <= side; ++x) sum += columns[i * noise_block + x * channels + k];
            const double squares = channels == 1 ? sum : 1.0 * sum * sum / samples;
            differences[i] += squares / (4 * samples);
        }
}

// By how much the pixels of each block in a row differ from the next ones to the right and below: the mean of
// both squares. `columns` is memory for a row of whole blocks.
VECTOR_CODE void find_detail(Plane<const uint8_t> luma, int row, int* columns, std::span<double> detail) {
    constexpr double area = noise_block * noise_block;
    const int count = detail.size() * noise_block, last = luma.width - 1;
    std::fill_n(columns, count, 0);
    for (int y = row * noise_block; y < (row + 1) * noise_block; ++y) {
        const uint8_t *const here = luma.nearest_row(y), *const below = luma.nearest_row(y + 1);
        for (int x = 0; x < last; ++x) {
            const int16_t right = here[x + 1] - here[x], down = below[x] - here[x];
            columns[x] += right * right + down * down;
        }
    }
    for (int x = std::max(last, 1); x < count; ++x) columns[x] = columns[x - 1];
    for (size_t i = 0; i < detail.size(); ++i) {
        const int* const from = columns + i * noise_block;
        detail[i] = std::accumulate(from, from + noise_block, 0) / area;
    }
}

struct Blocks {                             // of 8x8 pixels
    std::vector<Image<uint16_t>> weights;   // the share of each frame
    // The mean squared difference between the first frame's luma and each other's: where both show the same,
    // twice the variance of their noise
    std::vector<Image<float>> differences;
};

Blocks compared(std::span<const AlignedFrame> frames, const MfnrSettings& s) {
    const double variance = std::min(65535.0, std::ceil(2 * s.noise_sigma * s.noise_sigma));
    const int strictness = variance ? static_cast<int>(std::min(one * s.nr_strength / variance, 32768.0)) : 0;
    const ZelSize size = blocks_of(frames[0].luma.size());
    Blocks blocks;
    std::vector<Image<uint16_t>>& weights = blocks.weights;
    while (weights.size() < frames.size()) weights.emplace_back(size);
    while (blocks.differences.size() < frames.size() - 1) blocks.differences.emplace_back(size);
    parallel_for(size.height, [&](int row) {
        std::fill_n(weights[0]->row(row), size.width, one);
        std::vector<int> sums(size.width, one);
        std::vector<double> differences(size.width), detail(size.width);
        const Image<int> columns({size.width * noise_block + 2, 1});
        find_detail(frames[0].luma, row, columns->data, detail);
        for (size_t i = 1; i < frames.size(); ++i) {
            std::ranges::fill(differences, 0);
            add_difference<1>(frames[0].luma, frames[i].luma, row, frames[i].is_warped, columns->data,
                              differences);
            std::copy(differences.begin(), differences.end(), blocks.differences[i - 1]->row(row));
            // Something else may be as bright, so colours count, too.
            add_difference<2>(frames[0].chroma, frames[i].chroma, row, frames[i].is_warped, columns->data,
                              differences);
            uint16_t* const weight = weights[i]->row(row);
            for (int x = 0; x < size.width; ++x) {
                // A warped frame may lie half a pixel beside the first one. Its edges differ by half as much
                // as neighbouring pixels do then, which is a quarter of the squares.
                const double moved = std::max(differences[x] - detail[x] / 4, 0.0);
                weight[x] = falling[std::min(to_nearest_even(moved * strictness / one), 10)];
                sums[x] += weight[x];
            }
        }
        for (const Plane<uint16_t> plane : weights) {
            uint16_t* const weight = plane.row(row);
            for (int x = 0; x < size.width; ++x) weight[x] = (weight[x] * one + sums[x] / 2) / sums[x];
        }
    });
    return blocks;
}

// Where the first frame has a high share, the others show something else.
Image<uint16_t> ghost_map(Plane<const uint16_t> first_weights, const MfnrSettings& s) {
    const int threshold = static_cast<int>(s.ghost_ratio * one / 2), side = 2 * s.smooth_radius + 1;
    const Image<uint16_t> grown = box_filtered<uint16_t>(
        first_weights, s.erode_radius, [&](int weight) { return weight > threshold; },
        [](int ghosts, int) { return ghosts ? 0 : no_ghost; });
    return box_filtered<uint16_t>(
        Plane<const uint16_t>(grown), s.smooth_radius, [](int v) { return v; },
        [&](int sum, int) { return box_mean(sum, 1.0 / (side * side)); });
}

// The mean luma of a block's middle row
int level_of(Plane<const uint8_t> luma, int column, int row) {
    const int left = column * noise_block, count = std::min<int>(noise_block, luma.width - left);
    const uint8_t* const from = luma.nearest_row(row * noise_block + noise_block / 2) + left;
    return std::accumulate(from, from + count, 0) / count;
}

// How much the luma of each block may differ by noise alone
Image<float> noise_of_blocks(Plane<const uint8_t> luma, const std::vector<Image<float>>& differences) {
    const std::array<float, 256> noise_of = noise_of_levels(luma, differences);
    Image<float> noise(blocks_of(luma.size()));
    parallel_for(noise->height, [&](int y) {
        for (int x = 0; x < noise->width; ++x) noise->row(y)[x] = noise_of[level_of(luma, x, y)];
    });
    return noise;
}

// Leaves ghosts to the first frame alone, and takes less from frames that differ by more than noise.
void reduce_weights(Plane<const uint16_t> ghosts, Plane<const float> noise, Blocks& blocks) {
    parallel_for(ghosts.height, [&](int y) {
        for (int x = 0; x < ghosts.width; ++x) {
            int first = one;
            for (size_t i = 1; i < blocks.weights.size(); ++i) {
                uint16_t& weight = blocks.weights[i]->row(y)[x];
                const float difference = blocks.differences[i - 1]->row(y)[x], most = noise.row(y)[x];
                weight = weight * ghosts.row(y)[x] / no_ghost;
                if (difference > most) weight = weight * most / difference;
                first -= weight;
            }
            blocks.weights[0]->row(y)[x] = first;
        }
    });
}

// The epsilon that smooths away what noise is left in each block: the fewer frames it has, the more.
Image<uint16_t> epsilons_of(const Blocks& blocks, Plane<const float> noise, int most) {
    Image<uint16_t> epsilons(noise.size());
    parallel_for(noise.height, [&](int y) {
        for (int x = 0; x < noise.width; ++x) {
            float squares = 0;
            for (const Plane<const uint16_t> weights : blocks.weights)
                squares += static_cast<float>(weights.row(y)[x]) * weights.row(y)[x];
            // Where every frame differs by more, this stands for the noise of the first one. The filter keeps
            // edges, so that it may smooth somewhat more.
            float least = 1.5f * noise.row(y)[x];
            for (const Plane<const float> differences : blocks.differences)
                least = std::min(least, differences.row(y)[x]);
            // Equal frames that were rounded otherwise differ by half a level.
            least = std::max(least - 0.25f, 0.0f);
            const float left = least * squares / (one * one);
            epsilons->row(y)[x] = std::min(std::min<float>(left, most) * epsilon_one, 65535.0f);
        }
    });
    return epsilons;
}

// Weights are enlarged 8 times for luma, and 4 times for colours, whose two channels share one.
template <int channels>
VECTOR_CODE void average_row(std::span<const AlignedFrame> frames, Plane<const uint8_t> Frame::*plane,
                             std::span<const Grid<uint16_t>> weights, int y, Plane<uint8_t> out) {
    for (int begin = 0; begin < out.width; begin += enlarged_at_once) {
        const int count = std::min(enlarged_at_once, out.width - begin);
        int sums[enlarged_at_once] = {};   // in halves
        for (size_t i = 0; i < frames.size(); ++i) {
            Enlarged enlarged, share;
            enlarge<channels == 1 ? 3 : 2>(weights[i], begin / channels, y, count / channels, enlarged);
            for (int x = 0; x < count / channels; ++x)
                for (int k = 0; k < channels; ++k) share[x * channels + k] = enlarged[x];
            const int lacking = frames[i].is_warped;
            const uint8_t* const samples = (frames[i].*plane).row(y) + begin;
            for (int x = 0; x < count; ++x) {
                const int16_t sample = 2 * samples[x] + lacking, weight = share[x];
                sums[x] += sample * weight;
            }
        }
        uint8_t* const to = out.row(y) + begin;
        for (int x = 0; x < count; ++x) to[x] = std::min(rounded<14>(sums[x]), 255);
    }
}

void smooth(const Grid<uint16_t>& epsilons, int block, Plane<const uint8_t> from, Plane<uint8_t> to) {
    const bool has_neighbours = from.width > 1 && from.height > 1;
    has_neighbours ? smooth_by_epsilons(epsilons, block, from, to) : copy(from, to);
}
}

std::array<float, 256> noise_of_levels(Plane<const uint8_t> luma,
                                       const std::vector<Image<float>>& differences) {
    std::vector<BlockDifference> blocks;
    for (const Image<float>& frame : differences)
        for_some_blocks(frame->size(), [&](int x, int y) {
            const float difference = frame->row(y)[x];
            // Less than two and a half deviations from black or white, noise is cut off.
            const int level = level_of(luma, x, y), room = std::min(level, 255 - level);
            if (difference > 0.25f && room * room > 3 * difference)
                blocks.push_back({static_cast<float>(level), difference});
        });
    std::array<float, 256> noise;
    noise.fill(65535);
    // Most may have moved, or lost fine detail to the warp. The few that differ least show noise alone, and
    // noise differs from block to block by less than this factor.
    for (const auto [level, least] : noise_groups(std::move(blocks), 8))
        std::fill(noise.begin() + static_cast<int>(level), noise.end(), 2.2f * least);
    return noise;
}

Average ko_qv_mfnr(std::span<const AlignedFrame> frames, const MfnrSettings& s) {
    Blocks blocks = compared(frames, s);
    ko_qv_log_pgm_frame("WEIGHT_MAP", blocks.weights[0], 5);
    const Image<uint16_t> ghosts = ghost_map(blocks.weights[0], s);
    ko_qv_log_pgm_frame("GHOST_MAP", ghosts, 0);
    const Image<float> noise = noise_of_blocks(frames[0].luma, blocks.differences);
    reduce_weights(ghosts, noise, blocks);
    Average average{Nv12Image(frames[0].luma.size()), grid_of(epsilons_of(blocks, noise, s.epsilon))};
    std::vector<Grid<uint16_t>> weights;
    for (const Image<uint16_t>& plane : blocks.weights) weights.push_back(grid_of(plane));

    const Nv12<uint8_t> out = average.picture;
    parallel_for(out.luma.height, [&](int y) {
        average_row<1>(frames, &Frame::luma, weights, y, out.luma);
        if (y < out.chroma.height) average_row<2>(frames, &Frame::chroma, weights, y, out.chroma);
    });
    ko_qv_log_ko_frame("Mfnr", {out});
    return average;
}

void sfnr(const Average& average, Nv12<uint8_t> out) {
    smooth(average.epsilons, noise_block, average.picture.luma, out.luma);
    filter_colours(average.picture, out,
                   [&](auto from, auto to) { smooth(average.epsilons, noise_block / 2, from, to); });
    ko_qv_log_ko_frame("Sfnr", {out});
}
