#include "engines/enhance/denoise_chroma.h"

#include "core/image.h"
#include "core/log.h"
#include "core/numbers.h"
#include "core/vector_code.h"
#include "engines/enhance/denoise_chroma.clh"
#include "platform/parallel.h"

DenoiseChromaSettings::DenoiseChromaSettings(int chroma_nr_strength, int enhancement_strength,
                                             const SensorNoise& noise) {
    const float strength = ko_qv_map_clamped_log(0, 255, 0.125f, 8, chroma_nr_strength);
    const float sharpness = ko_qv_map_clamped_log(0, 255, 0.125f, 8, enhancement_strength);
    const float scale = strength * 4 * noise.gain_weight(0.3692f);
    distance = 500.0f * scale;
    luma = 5.0f * scale;
    chroma = 2.5f * scale;
    edge_enhancement = 0.1f * std::sqrt(sharpness);
}

namespace {
constexpr int radius = chroma_radius;

// Planes have their edges repeated to the left and to the right.
void repeat_ends(float* row, int width, int margin) {
    std::fill_n(row - margin, margin, row[0]);
    std::fill_n(row + width, margin, row[width - 1]);
}

constexpr int shrink_margin = 12;   // on each side of a full row, for all of its channels

// A row at 1 / factor of its size. Channels are interleaved; each gets a row of its own, in 8-bit codes and
// whole numbers, with `radius` more at both ends. `padded` is memory for a row of `src` with `shrink_margin`.
template <int factor, int channels> VECTOR_CODE void shrink_row(Plane<const uint8_t> src, int y, int width,
                                                                float* padded,
                                                                float* const (&out)[channels]) {
    constexpr int taps = 4 * factor, before = 2 * factor - (factor + 1) / 2;
    float weights[taps];
    const uint8_t* rows[taps];
    for (int tap = 0; tap < taps; ++tap) {
        weights[tap] = reducing_weight(tap, factor);
        rows[tap] = src.nearest_row(y * factor - before + tap);
    }
    float* const sums = padded + shrink_margin;
#pragma GCC ivdep   // the memory is apart
    for (int x = 0; x < src.width; ++x) {
        float sum = 0;
        UNROLLED
        for (int tap = 0; tap < taps; ++tap) sum += rows[tap][x] * weights[tap];
        sums[x] = sum;
    }
    for (int i = 0; i < shrink_margin; ++i) {
        sums[-1 - i] = sums[channels - 1 - i % channels];
        sums[src.width + i] = sums[src.width - channels + i % channels];
    }
    for (int channel = 0; channel < channels; ++channel) {
        float* const to = out[channel];
        const float* const from = sums - before * channels + channel;
        for (int x = 0; x < width; ++x) {
            float sum = 0;
            for (int tap = 0; tap < taps; ++tap) sum += weights[tap] * from[(x * factor + tap) * channels];
            to[x] = round_to_byte(sum);
        }
        repeat_ends(to, width, radius);
    }
}

constexpr int enlarge_margin = 2;

// A row of interleaved colour out of planes of half the size, which have `enlarge_margin` more at both ends.
VECTOR_CODE void enlarge_row(Plane<const float> u, Plane<const float> v, int y, uint8_t* out, int samples) {
    float weights[2][4];
    for (int second = 0; second < 2; ++second)
        for (int tap = 0; tap < 4; ++tap) weights[second][tap] = enlarging_weight(tap, second);
    constexpr int columns = 256;   // at once
    for (int begin = 0; 4 * begin < samples; begin += columns) {
        const int count = std::min(columns, (samples + 3) / 4 - begin);
        uint8_t parts[4][columns];   // the samples of a row come from these in turn
        for (int channel = 0; channel < 2; ++channel) {
            const float* rows[4];
            for (int tap = 0; tap < 4; ++tap)
                rows[tap] = (channel ? v : u).nearest_row(y / 2 + y % 2 - 2 + tap) + begin;
            float sums[columns + 2 * enlarge_margin];
            for (int x = 0; x < count + 2 * enlarge_margin; ++x) {
                float sum = 0;
                UNROLLED
                for (int tap = 0; tap < 4; ++tap) sum += rows[tap][x] * weights[y % 2][tap];
                sums[x] = sum;
            }
            for (int second = 0; second < 2; ++second)
                for (int x = 0; x < count; ++x) {
                    float sum = 0;
                    UNROLLED
                    for (int tap = 0; tap < 4; ++tap) sum += weights[second][tap] * sums[x + second + tap];
                    parts[2 * second + channel][x] = round_to_byte(sum);
                }
        }
        uint8_t enlarged[4 * columns];
        for (int x = 0; x < count; ++x)
            for (int i = 0; i < 4; ++i) enlarged[4 * x + i] = parts[i][x];
        std::copy_n(enlarged, std::min(4 * columns, samples - 4 * begin), out + 4 * begin);
    }
}

// Reduced planes in 8-bit codes, with their edges repeated `radius` times to the left and to the right
struct Planes {
    Image<float> y, u, v;
};

VECTOR_CODE void smooth_row(const Planes& in, int row, Plane<const float> variance,
                            const DenoiseChromaSettings& settings, float* out_u, float* out_v) {
    const int width = in.y->width - 2 * radius;
    const DevicePlane blocks{0, variance.width, variance.height, variance.stride / int{sizeof(float)}};
    int rows[2 * radius + 1];
    for (int i = 0; i <= 2 * radius; ++i) rows[i] = in.y->nearest_row(row + i - radius) - in.y->row(row);
    for (int begin = 0; begin < width; begin += samples_at_once) {
        const int count = std::min(samples_at_once, width - begin);
        float noise[samples_at_once];
        for (int x = 0; x < count; ++x)
            noise[x] = noise_of_sample(variance.data, blocks, begin + x, row) / 16;
        const int first = radius + begin;
        smooth_chroma_row({in.y->row(row) + first, in.u->row(row) + first, in.v->row(row) + first, count},
                          rows, noise, settings, out_u + begin, out_v + begin);
    }
}
}

void denoise_chroma(Nv12<const uint8_t> src, Plane<const float> variance,
                    const DenoiseChromaSettings& settings, Plane<uint8_t> out) {
    const ZelSize size{(src.luma.width + 3) / 4, (src.luma.height + 3) / 4};
    const ZelSize with_margins{size.width + 2 * radius, size.height};
    const Planes in{Image<float>(with_margins), Image<float>(with_margins), Image<float>(with_margins)};
    parallel_for_bands(size.height, 8, [&](int begin, int end) {
        const Image<float> padded({src.luma.width + 2 * shrink_margin, 1});
        for (int y = begin; y < end; ++y) {
            shrink_row<4, 1>(src.luma, y, size.width, padded->data, {in.y->row(y) + radius});
            shrink_row<2, 2>(src.chroma, y, size.width, padded->data,
                             {in.u->row(y) + radius, in.v->row(y) + radius});
        }
    });
    const ZelSize smoothed{size.width + 2 * enlarge_margin, size.height};
    const Image<float> u(smoothed), v(smoothed);
    parallel_for(size.height, [&](int y) {
        float *const to_u = u->row(y) + enlarge_margin, *const to_v = v->row(y) + enlarge_margin;
        smooth_row(in, y, variance, settings, to_u, to_v);
        repeat_ends(to_u, size.width, enlarge_margin);
        repeat_ends(to_v, size.width, enlarge_margin);
    });
    parallel_for(out.height, [&](int y) { enlarge_row(u, v, y, out.row(y), out.width); });
}

void log_sfnr_chroma_settings(const DenoiseChromaSettings& s) {
    log_settings("KO_QV_SFNR_CHROMA", {{"ds_ratio", 2},
                                       {"var_ds_ratio", 8},
                                       {"filter_radius", radius},
                                       {"sigma_d", s.distance},
                                       {"sigma_y", s.luma},
                                       {"sigma_uv", s.chroma},
                                       {"edge_enhancement", s.edge_enhancement}});
}
