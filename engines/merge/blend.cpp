#include "engines/merge/blend.h"

#include <bit>

#include "core/log.h"
#include "core/numbers.h"
#include "core/vector_code.h"
#include "engines/merge/blend.clh"
#include "engines/merge/noise_groups.h"
#include "platform/parallel.h"

BlendSettings::BlendSettings(int deghost_strength, const SensorNoise& noise) {
    const float strictness = ko_qv_map_clamped_log(0, 255, 0.125f, 8, deghost_strength);
    const float weight = noise.gain_weight(0.211f) * int{noise_block};
    noise_threshold = 8.0f / strictness * weight * weight;
    shift_threshold = 0.5f / strictness;
    noise_variance = noise.deviation() * noise.deviation();
}

ZelSize blocks_of(ZelSize picture) {
    return {(picture.width + noise_block - 1) / noise_block,
            (picture.height + noise_block - 1) / noise_block};
}

namespace {
using Blocks = Image<float>;   // one sample for each block
using BlockMap = Image<uint8_t>;

constexpr float temporal_strength = 0.15f;   // how much less later filters smooth where frames were blended

float on_grid(float value, int fraction_bits) {
    const float steps = static_cast<float>(1 << fraction_bits);
    return std::clamp(std::nearbyint(value * steps), 0.0f, 65535.0f) / steps;
}

// `sums` has room for `margin` samples on either side of a row.
constexpr int taps = 2 * noise_block, margin = taps;
VECTOR_CODE void find_block_luma(Plane<const uint8_t> luma, float lacking, int row, uint16_t* sums,
                                 Plane<float> blocks) {
    std::fill_n(sums, luma.width, 0);
    for (int tap = 0; tap < taps; ++tap) {
        const uint8_t* const src = luma.nearest_row((row - 1) * noise_block + noise_block / 2 + tap);
        const int weight = triangle(tap);
        for (int x = 0; x < luma.width; ++x) sums[x] += src[x] * weight;
    }
    std::fill_n(sums - margin, margin, sums[0]);
    std::fill_n(sums + luma.width, margin, sums[luma.width - 1]);
    for (int block = 0; block < blocks.width; ++block) {
        const uint16_t* const from = sums + (block - 1) * noise_block + noise_block / 2;
        int sum = 0;
        for (int tap = 0; tap < taps; ++tap) sum += from[tap] * triangle(tap);
        // 2^14 of weights, 2^8 for white
        blocks.row(row)[block] = static_cast<float>(sum) / (1 << 22) + lacking;
    }
}

// `padded` has room for a row and `radius` samples on both sides of it.
template <class Sample, class Combine> VECTOR_CODE void spread(Plane<const Sample> src, int radius,
                                                               const Combine& combine, Sample* padded,
                                                               Plane<Sample> out) {
    Sample* const down = padded + radius;
    for (int y = 0; y < src.height; ++y) {
        std::copy_n(src.nearest_row(y - radius), src.width, down);
        for (int k = 1 - radius; k <= radius; ++k) {
            const Sample* const row = src.nearest_row(y + k);
            for (int x = 0; x < src.width; ++x) down[x] = combine(down[x], row[x]);
        }
        std::fill_n(padded, radius, down[0]);
        std::fill_n(down + src.width, radius, down[src.width - 1]);
        Sample* const to = out.row(y);
        std::copy_n(padded, src.width, to);
        for (int k = 1; k <= 2 * radius; ++k)
            for (int x = 0; x < src.width; ++x) to[x] = combine(to[x], padded[x + k]);
    }
}

// Combines each sample with its neighbours up to `radius` away, along columns and then along rows.
template <class Sample, class Combine>
Image<Sample> spread(Plane<const Sample> src, int radius, const Combine& combine) {
    Image<Sample> out(src.size());
    std::vector<Sample> padded(src.width + 2 * radius);
    spread<Sample>(src, radius, combine, padded.data(), out);
    return out;
}

template <class Sample, class Formula> void for_each_sample(Plane<Sample> plane, const Formula& formula) {
    for (int y = 0; y < plane.height; ++y)
        for (int x = 0; x < plane.width; ++x) plane.row(y)[x] = formula(x, y);
}

// The variance of the 3x3 blocks around each one
Blocks local_variance(Plane<const float> luma) {
    Blocks squares(luma.size()), variance(luma.size());
    for_each_sample<float>(squares, [&](int x, int y) { return luma.row(y)[x] * luma.row(y)[x]; });
    const auto add = [](float a, float b) { return a + b; };
    const Blocks sums = spread(luma, 1, add), square_sums = spread<float>(squares, 1, add);
    for_each_sample<float>(variance, [&](int x, int y) {
        const float mean = sums->row(y)[x] / 9;
        return square_sums->row(y)[x] / 9 - mean * mean;
    });
    return variance;
}

// Where a frame shows the same as the base: 9, less at the edges, and 0 elsewhere. Most of 3x3 blocks decide
// for the one in their middle. Then the same areas shrink by 4 blocks and grow by 3, away from what moved.
BlockMap same_scene(Plane<const float> luma, Plane<const float> variance, Plane<const float> base,
                    Plane<const float> base_detail, float noise, float detail_weight) {
    BlockMap map(luma.size());
    for_each_sample<uint8_t>(map, [&](int x, int y) {
        const float difference = luma.row(y)[x] - base.row(y)[x];
        const float detail = std::min(base_detail.row(y)[x], variance.row(y)[x] * detail_weight);
        return (detail + 1) * noise >= difference * difference;
    });
    const auto add = [](uint8_t a, uint8_t b) -> uint8_t { return a + b; };
    const auto least = [](uint8_t a, uint8_t b) { return std::min(a, b); };
    const auto most = [](uint8_t a, uint8_t b) { return std::max(a, b); };
    map = spread<uint8_t>(map, 1, add);
    for_each_sample<uint8_t>(map, [&](int x, int y) { return map->row(y)[x] > 4; });
    return spread<uint8_t>(spread<uint8_t>(spread<uint8_t>(map, 4, least), 3, most), 1, add);
}

// A row of a frame that is blended into the base
struct Row {
    const uint8_t* pixels;
    bool is_warped;
    const uint8_t *above, *below;   // weights of the blocks whose centres lie around the row
};

struct BaseRow {
    const uint8_t* pixels;
    int weight;
    int part;       // how far the row is from the blocks above to those below
    int channels;   // colour has two samples to a pixel
    int noise;      // so much pixels may differ, in levels
};

// Room for a row and the blocks that it crosses
struct BlendScratch {
    BlendScratch(int width, int blocks)
        : sums({width, 3}), down({blocks + 2, 1}), weights({(blocks + 1) * noise_block, 1}) {}
    Image<int32_t> sums;   // of samples, and of the weights of frames as they were taken and of warped ones
    Image<int16_t> down, weights;
};

VECTOR_CODE void blend_row(const BaseRow& base, const std::vector<Row>& others, const BlendScratch& scratch,
                           uint8_t* out) {
    const int width = scratch.sums->width, blocks = scratch.down->width - 2, base_weight = base.weight,
              noise = base.noise;
    int32_t *const sums = scratch.sums->row(0), *const taken = scratch.sums->row(1),
                   *const warped = scratch.sums->row(2);
    int16_t *const down = scratch.down->data, *const weights = scratch.weights->data;
    int16_t parts[noise_block];
    for (int k = 0; k < noise_block; ++k)
        parts[k] = part_of_way(k / base.channels, noise_block / base.channels);
    for (int x = 0; x < width; ++x) sums[x] = base.pixels[x] * (base_weight / 256);
    std::fill_n(taken, width, base_weight);
    std::fill_n(warped, width, 0);
    for (const Row& row : others) {
        for (int x = 0; x < blocks; ++x) down[x + 1] = weight_between(row.above[x], row.below[x], base.part);
        down[0] = down[1], down[blocks + 1] = down[blocks];
        for (int x = 0; x <= blocks; ++x)
            for (int k = 0; k < noise_block; ++k)
                weights[x * noise_block + k] = weight_between(down[x], down[x + 1], parts[k]);
        const int16_t* const weight = weights + noise_block / 2;
        int32_t* const weight_sums = row.is_warped ? warped : taken;
        for (int x = 0; x < width; ++x) {
            sums[x] = add_weighted(sums[x], without_change(row.pixels[x], base.pixels[x], noise), weight[x]);
            weight_sums[x] += weight[x];
        }
    }
    for (int x = 0; x < width; ++x) out[x] = normalised(sums[x], taken[x] + warped[x], warped[x]);
}
}

int weight_one(size_t frames) { return 256 >> std::bit_width(frames); }   // Their sum fits into a byte.

std::vector<BlockMap> blend_weights(std::span<const Plane<float>> luma, const BlendSettings& settings,
                                    Plane<float> variance) {
    const float noise = std::max(
        settings.noise_threshold * 2 * settings.noise_variance / (noise_block * noise_block), 1e-12f);
    const float detail_weight = settings.shift_threshold / noise;
    const Blocks base_detail = local_variance(luma[0]);
    for_each_sample<float>(base_detail,
                           [&](int x, int y) { return on_grid(base_detail->row(y)[x] * detail_weight, 8); });
    for_each_sample(luma[0], [&](int x, int y) { return on_grid(luma[0].row(y)[x], 16); });

    const int one = weight_one(luma.size());
    std::vector<BlockMap> weights(luma.size() - 1);
    parallel_for(static_cast<int>(weights.size()), [&](int i) {
        const Plane<float> frame = luma[i + 1];
        BlockMap map = same_scene(frame, local_variance(frame), luma[0], base_detail, noise, detail_weight);
        for_each_sample<uint8_t>(map, [&](int x, int y) { return (map->row(y)[x] * one * 2 + 9) / 18; });
        weights[i] = std::move(map);
    });

    for_each_sample(variance, [&](int x, int y) {
        float sum = 1;
        for (const BlockMap& map : weights) sum += static_cast<float>(map->row(y)[x]) / one;
        return settings.noise_variance / ((temporal_strength * sum + (1 - temporal_strength)) * sum);
    });
    return weights;
}

int most_noise(std::span<const Plane<float>> luma, const std::vector<BlockMap>& weights) {
    std::vector<BlockDifference> blocks;
    for (size_t frame = 0; frame < weights.size(); ++frame)
        for_some_blocks(luma[0].size(), [&](int x, int y) {
            const float base = luma[0].row(y)[x], other = luma[frame + 1].row(y)[x];
            if (weights[frame]->row(y)[x]) blocks.push_back({base, std::abs(other - base)});
        });
    const std::vector<BlockDifference> groups = noise_groups(std::move(blocks), 2);
    if (groups.empty()) return 127;
    // A quiet sky may fill most of a picture, so the noisiest group counts.
    const float most = std::ranges::max(groups, {}, &BlockDifference::difference).difference;
    // Noise makes the means of blocks differ by a twelfth of what it does to pixels, and half of them by less
    // than two thirds of that deviation. Few pixels differ by more than three.
    return static_cast<int>(std::min(most * 256 * (3 * 12 * 3 / 2) + 1, 127.0f));
}

void blend(std::span<const AlignedFrame> frames, const BlendSettings& settings, Nv12<uint8_t> out,
           Plane<float> variance) {
    std::vector<Blocks> blocks;
    for (const AlignedFrame& frame : frames) {
        blocks.emplace_back(variance.size());
        parallel_for_bands(variance.height, 4, [&](int begin, int end) {
            const Image<uint16_t> columns({frame.luma.width + 2 * margin, 1});
            for (int row = begin; row < end; ++row)
                find_block_luma(frame.luma, frame.is_warped ? half_level : 0, row, columns->data + margin,
                                blocks.back());
        });
    }
    const std::vector<Plane<float>> luma(blocks.begin(), blocks.end());
    const std::vector<BlockMap> weights = blend_weights(luma, settings, variance);
    const int noise = most_noise(luma, weights);

    const auto blend_rows = [&](Plane<const uint8_t> Nv12<const uint8_t>::*plane, int channels,
                                Plane<uint8_t> to) {
        const int rows_per_block = noise_block / channels;
        parallel_for_bands(to.height, 16, [&](int begin, int end) {
            const BlendScratch scratch(to.width, variance.width);
            std::vector<Row> others(weights.size());
            for (int y = begin; y < end; ++y) {
                const int row = y + rows_per_block / 2, below = row / rows_per_block;
                for (size_t i = 0; i < weights.size(); ++i)
                    others[i] = {(frames[i + 1].*plane).row(y), frames[i + 1].is_warped,
                                 weights[i]->nearest_row(below - 1), weights[i]->nearest_row(below)};
                const BaseRow base{(frames[0].*plane).row(y), 256 * weight_one(frames.size()),
                                   part_of_way(row % rows_per_block, rows_per_block), channels, noise};
                blend_row(base, others, scratch, to.row(y));
            }
        });
    };
    blend_rows(&Nv12<const uint8_t>::luma, 1, out.luma);
    blend_rows(&Nv12<const uint8_t>::chroma, 2, out.chroma);
}

void log_wfb_settings(const BlendSettings& s) {
    log_settings("KO_QV_WFB", {{"base_frame", 0},
                               {"downscale_ratio", noise_block},
                               {"noise_threshold", s.noise_threshold},
                               {"shift_threshold", s.shift_threshold},
                               {"shift_threshold_width", 3},
                               {"median_width", 3},
                               {"min_width", 9},
                               {"max_width", 7},
                               {"box_width", 3},
                               {"noise_variance", s.noise_variance},
                               {"temporal_nr_strength", temporal_strength}});
}
