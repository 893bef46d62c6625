#include "engines/merge/blend.h"

#include <bit>
#include <vector>

#include "core/image.h"
#include "core/numbers.h"
#include "platform/parallel.h"

BlendSettings::BlendSettings(int deghost_strength, const SensorNoise& noise) {
    const float strictness = ko_qv_map_clamped_log(0, 255, 0.125f, 8, deghost_strength);
    const float weight = noise.gain_weight(0.211f) * blend_block;
    noise_threshold = 8.0f / strictness * weight * weight;
    shift_threshold = 0.5f / strictness;
    noise_variance = noise.deviation() * noise.deviation();
}

namespace {
using Blocks = Image<float>;   // one sample for each block
using BlockMap = Image<uint8_t>;

// All frames but the base were warped, which rounds down. A sample stands for half a level more on average:
// without it, pictures get darker and greener, and flat areas seem to have changed at low gains.
constexpr float half_level = 0.5f / 256;

int within(int i, int count) { return std::clamp(i, 0, count - 1); }

float on_grid(float value, int fraction_bits) {
    const float steps = static_cast<float>(1 << fraction_bits);
    return std::clamp(std::nearbyint(value * steps), 0.0f, 65535.0f) / steps;
}

// The luma of the blocks: a triangle over 16x16 pixels, with weights 1, 3, ... 15, 15, ... 1 in both
// directions.
Blocks block_luma(Plane<const uint8_t> luma) {
    constexpr int taps = 2 * blend_block;
    const auto weight = [](int tap) { return tap < blend_block ? 2 * tap + 1 : 2 * (taps - tap) - 1; };
    Blocks blocks(blocks_of(luma.size()));
    parallel_for(blocks->height, [&](int row) {
        constexpr int margin = taps;
        std::vector<uint16_t> columns(luma.width + 2 * margin);
        for (int tap = 0; tap < taps; ++tap) {
            const uint8_t* const src = luma.nearest_row((row - 1) * blend_block + blend_block / 2 + tap);
            const int w = weight(tap);
            uint16_t* const sums = &columns[margin];
            for (int x = 0; x < luma.width; ++x) sums[x] += src[x] * w;
        }
        std::fill_n(columns.begin(), margin, columns[margin]);
        std::fill_n(columns.end() - margin, margin, columns[margin + luma.width - 1]);
        for (int block = 0; block < blocks->width; ++block) {
            const uint16_t* const from = &columns[margin + (block - 1) * blend_block + blend_block / 2];
            int sum = 0;
            for (int tap = 0; tap < taps; ++tap) sum += from[tap] * weight(tap);
            blocks->row(row)[block] =
                std::ldexp(static_cast<float>(sum), -22);   // 2^14 of weights, 2^8 for white
        }
    });
    return blocks;
}

// Combines each sample with its neighbours up to `radius` away, along rows and then along columns.
template <class Sample, class Combine>
Image<Sample> spread(Plane<const Sample> src, int radius, const Combine& combine) {
    Image<Sample> across(src.size()), out(src.size());
    for (int y = 0; y < src.height; ++y)
        for (int x = 0; x < src.width; ++x) {
            Sample value = src.row(y)[within(x - radius, src.width)];
            for (int k = 1 - radius; k <= radius; ++k)
                value = combine(value, src.row(y)[within(x + k, src.width)]);
            across->row(y)[x] = value;
        }
    for (int y = 0; y < src.height; ++y)
        for (int x = 0; x < src.width; ++x) {
            Sample value = across->nearest_row(y - radius)[x];
            for (int k = 1 - radius; k <= radius; ++k) value = combine(value, across->nearest_row(y + k)[x]);
            out->row(y)[x] = value;
        }
    return out;
}

template <class Sample, class Formula> void for_each_sample(Plane<Sample> plane, const Formula& formula) {
    for (int y = 0; y < plane.height; ++y)
        for (int x = 0; x < plane.width; ++x) plane.row(y)[x] = formula(x, y);
}

// Of 3x3 blocks.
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

// Where a frame shows the base's scene: 9 inside, less at the edges. Single blocks don't count, and a wider
// margin is taken from what moved than is given back.
BlockMap same_scene(Plane<const float> luma, Plane<const float> variance, Plane<const float> base,
                    Plane<const float> base_detail, float noise, float detail_weight) {
    BlockMap map(luma.size());
    for_each_sample<uint8_t>(map, [&](int x, int y) {
        const float difference = luma.row(y)[x] + half_level - base.row(y)[x];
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

// A block spans eight samples of a row, in luma as in interleaved colour. This is how far each of them is on
// its way from the centre of one block to that of the next, in sixteenths.
struct Sampling {
    int rows_per_block;
    int16_t part[blend_block];
};
constexpr Sampling luma_sampling{8, {1, 3, 5, 7, 9, 11, 13, 15}},
    chroma_sampling{4, {2, 2, 6, 6, 10, 10, 14, 14}};

// The weights of a row's samples, in units of 1/256. The first one stands half a block after the start.
void weight_row(Plane<const uint8_t> blocks, int y, const Sampling& sampling, std::vector<int16_t>& weights) {
    const int block_rows = sampling.rows_per_block, position = 2 * y + 1 + block_rows;
    const int below = position / (2 * block_rows),
              part = position % (2 * block_rows) * (blend_block / block_rows);
    const uint8_t *const first = blocks.nearest_row(below - 1), *const second = blocks.nearest_row(below);
    const auto at = [&](int x) { return first[x] * (16 - part) + second[x] * part; };
    weights.resize((blocks.width + 1) * blend_block);
    for (int x = 0; x <= blocks.width; ++x) {
        const int16_t left = at(std::max(x - 1, 0)), right = at(std::min(x, blocks.width - 1));
        for (int k = 0; k < blend_block; ++k)
            weights[x * blend_block + k] = left * 16 + (right - left) * sampling.part[k];
    }
}

// sums += pixels * weights, with 16 - headroom bits behind the point of sums and weights.
void add_weighted(const uint8_t* pixels, const int16_t* weights, int32_t* sums, int32_t* weight_sums,
                  int count) {
    for (int x = 0; x < count; ++x) {
        sums[x] = rounded<8>((sums[x] << 8) + int16_t{pixels[x]} * weights[x]);
        weight_sums[x] += weights[x];
    }
}

void normalise(const int32_t* sums, const int32_t* weight_sums, int base_weight, uint8_t* out, int count) {
    for (int x = 0; x < count; ++x) {
        const float lost = static_cast<float>(weight_sums[x] - base_weight) * half_level;
        out[x] =
            round_to_byte((static_cast<float>(sums[x]) + lost) / static_cast<float>(weight_sums[x]) * 256);
    }
}
}

void blend(std::span<const Nv12<const uint8_t>> frames, const BlendSettings& settings, Nv12<uint8_t> out,
           Plane<float> variance) {
    const int headroom = std::bit_width(frames.size());   // bits for the sum of as many weights
    const int weight_one = 1 << (8 - headroom);           // a frame's full weight

    std::vector<Blocks> luma(frames.size());
    parallel_for(static_cast<int>(frames.size()), [&](int i) { luma[i] = block_luma(frames[i].luma); });
    const float noise = std::max(
        settings.noise_threshold * 2 * settings.noise_variance / (blend_block * blend_block), 1e-12f);
    const float detail_weight = settings.shift_threshold / noise;
    const Blocks base_detail = local_variance(luma[0]);
    for_each_sample<float>(base_detail,
                           [&](int x, int y) { return on_grid(base_detail->row(y)[x] * detail_weight, 8); });
    for_each_sample<float>(luma[0], [&](int x, int y) { return on_grid(luma[0]->row(y)[x], 16); });

    std::vector<BlockMap> weights(frames.size());
    parallel_for(static_cast<int>(frames.size()) - 1, [&](int i) {
        const Blocks& frame = luma[i + 1];
        BlockMap map = same_scene(frame, local_variance(frame), luma[0], base_detail, noise, detail_weight);
        for_each_sample<uint8_t>(map,
                                 [&](int x, int y) { return (map->row(y)[x] * weight_one * 2 + 9) / 18; });
        weights[i + 1] = std::move(map);
    });

    for_each_sample(variance, [&](int x, int y) {
        constexpr float strength = 0.15f;   // of what later filters may do where many frames were blended
        float sum = 1;
        for (size_t i = 1; i < frames.size(); ++i)
            sum += static_cast<float>(weights[i]->row(y)[x]) / weight_one;
        return settings.noise_variance / ((strength * sum + (1 - strength)) * sum);
    });

    const auto blend_rows = [&](Plane<const uint8_t> Nv12<const uint8_t>::*plane, const Sampling& sampling,
                                Plane<uint8_t> to) {
        constexpr int band = 8;
        const int base_weight = 256 * weight_one;
        parallel_for_bands(to.height, band, [&](int begin, int end) {
            std::vector<int32_t> sums(to.width), weight_sums(to.width);
            std::vector<int16_t> row_weights;
            for (int y = begin; y < end; ++y) {
                const uint8_t* const base = (frames[0].*plane).row(y);
                for (int x = 0; x < to.width; ++x) sums[x] = base[x] << (8 - headroom);
                std::fill(weight_sums.begin(), weight_sums.end(), base_weight);
                for (size_t i = 1; i < frames.size(); ++i) {
                    weight_row(weights[i], y, sampling, row_weights);
                    add_weighted((frames[i].*plane).row(y), &row_weights[blend_block / 2], sums.data(),
                                 weight_sums.data(), to.width);
                }
                normalise(sums.data(), weight_sums.data(), base_weight, to.row(y), to.width);
            }
        });
    };
    blend_rows(&Nv12<const uint8_t>::luma, luma_sampling, out.luma);
    blend_rows(&Nv12<const uint8_t>::chroma, chroma_sampling, out.chroma);
}
