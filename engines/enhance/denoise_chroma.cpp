#include "engines/enhance/denoise_chroma.h"

#include <bit>
#include <vector>

#include "core/image.h"
#include "core/log.h"
#include "core/numbers.h"
#include "core/vector_code.h"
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
constexpr int radius = 3;

int within(int i, int count) { return std::clamp(i, 0, count - 1); }

// Cubic convolution
float cubic(float distance) {
    const float t = std::abs(distance);
    if (t <= 1) return 1 - 2.5f * t * t + 1.5f * t * t * t;
    return t <= 2 ? 2 - 4 * t + 2.5f * t * t - 0.5f * t * t * t : 0;
}

// A row at 1 / factor of its size. Channels are interleaved; each gets a row of its own, in 8-bit codes and
// whole numbers, whose ends are repeated `radius` times.
template <int factor, int channels>
ALSO_FOR_AVX2 void shrink_row(Plane<const uint8_t> src, int y, int width, float* const (&out)[channels]) {
    constexpr int taps = 4 * factor, margin = 3 * factor, before = 2 * factor - (factor + 1) / 2;
    float weights[taps];
    for (int tap = 0; tap < taps; ++tap) weights[tap] = cubic((tap + 0.5f) / factor - 2) / factor;

    std::vector<float> padded(src.width + 2 * margin * channels);
    float* const sums = padded.data() + margin * channels;
    for (int tap = 0; tap < taps; ++tap) {
        const uint8_t* const row = src.nearest_row(y * factor - before + tap);
        for (int x = 0; x < src.width; ++x) sums[x] += row[x] * weights[tap];
    }
    for (int i = 0; i < margin * channels; ++i) {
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
        std::fill_n(to - radius, radius, to[0]);
        std::fill_n(to + width, radius, to[width - 1]);
    }
}

// A row of interleaved colour out of planes of half the size.
ALSO_FOR_AVX2 void enlarge_row(Plane<const float> u, Plane<const float> v, int y, uint8_t* out, int samples) {
    // The first of a pair of new samples lies a quarter before the old one, the second a quarter behind it.
    const float near = cubic(0.25f), next = cubic(0.75f), far = cubic(1.25f), farthest = cubic(1.75f);
    const float weights[2][4] = {{farthest, next, near, far}, {far, near, next, farthest}};
    constexpr int margin = 2;
    std::vector<float> padded(2 * (u.width + 2 * margin));
    std::vector<uint8_t> enlarged(4 * u.width);
    for (int channel = 0; channel < 2; ++channel) {
        float* const sums = padded.data() + channel * (u.width + 2 * margin) + margin;
        for (int tap = 0; tap < 4; ++tap) {
            const float* const row = (channel ? v : u).nearest_row(y / 2 + y % 2 - 2 + tap);
            for (int x = 0; x < u.width; ++x) sums[x] += row[x] * weights[y % 2][tap];
        }
        std::fill_n(sums - margin, margin, sums[0]);
        std::fill_n(sums + u.width, margin, sums[u.width - 1]);
        uint8_t* const to = enlarged.data() + channel;
        for (int x = 0; x < u.width; ++x)
            for (int second = 0; second < 2; ++second) {
                float sum = 0;
                for (int tap = 0; tap < 4; ++tap) sum += weights[second][tap] * sums[x + second - 2 + tap];
                to[4 * x + 2 * second] = round_to_byte(sum);
            }
    }
    std::copy_n(enlarged.data(), samples, out);
}

// The noise of a sample of the small grid, which has twice as many as `variance` in each direction.
float noise_at(Plane<const float> variance, int x, int y) {
    const auto between = [](float near, float other) { return near * 0.75f + other * 0.25f; };
    const int column = within(x / 2, variance.width),
              other_column = within(x / 2 + (x % 2 ? 1 : -1), variance.width);
    const float* const row = variance.nearest_row(y / 2);
    const float* const other_row = variance.nearest_row(y / 2 + (y % 2 ? 1 : -1));
    return between(between(row[column], row[other_column]),
                   between(other_row[column], other_row[other_column]));
}

// Reduced planes in 8-bit codes, with their edges repeated `radius` times to the left and to the right
struct Planes {
    Image<float> y, u, v;
};

// e^x for x up to 0. Less than e^-40 counts as that.
float exponential(float x) {
    const float doublings = std::max(x, -40.0f) * 1.44269504f;
    const int whole = round_to_int(doublings);
    const float t = (doublings - whole) * 0.693147181f;
    const float rest =
        1 + t * (1 + t * (1 / 2.0f + t * (1 / 6.0f + t * (1 / 24.0f + t * (1 / 120.0f + t * (1 / 720.0f))))));
    return std::bit_cast<float>((whole + 127) << 23) * rest;
}

constexpr int chunk = 256;   // columns that stay in the first-level cache

// What the neighbours of each sample count
struct Scales {
    float near[radius + 1][chunk];      // by their distance along one axis
    float luma[chunk], chroma[chunk];   // of squared differences
    float push[chunk];                  // of unlike ones, away from them
};
struct Sums {
    float weights[chunk], u[chunk], v[chunk];
};

float squared(float codes) { return codes * codes * (1 / 65536.0f); }

void find_scales(const float* y, const float* u, const float* v, const float* noise,
                 const DenoiseChromaSettings& settings, Scales& scales, int count) {
    for (int x = 0; x < count; ++x) {
        const auto scale = [&](float deviations) {   // never 0, since it divides
            return 1 / std::max(noise[x] * 2 * deviations * deviations, 1e-20f);
        };
        const float distance = scale(settings.distance);
        for (int i = 0; i <= radius; ++i) scales.near[i][x] = exponential(-i * i * distance);
        scales.luma[x] = scale(settings.luma);
        scales.chroma[x] = scale(settings.chroma);
        // Grey in the shadows has no edges of colour to enhance.
        const float grey =
            exponential(-(squared(y[x]) / 2 + (squared(u[x] - 128) + squared(v[x] - 128)) / 0.08f));
        scales.push[x] = (1 - grey) * settings.edge_enhancement;
    }
}

// Adds what the samples at `other` differ by from those at 0.
void add_neighbours(const float* y, const float* u, const float* v, int64_t other, const Scales& scales,
                    const float* near_x, const float* near_y, Sums& sums, int count) {
#pragma GCC ivdep
    for (int x = 0; x < count; ++x) {
        const float du = u[x + other] - u[x], dv = v[x + other] - v[x];
        const float unlike =
            squared(y[x + other] - y[x]) * scales.luma[x] + (squared(du) + squared(dv)) * scales.chroma[x];
        const float push = scales.push[x];
        const float weight = near_x[x] * near_y[x] * (exponential(-unlike) * (1 + push) - push);
        sums.weights[x] += std::abs(weight);
        sums.u[x] += du * weight;
        sums.v[x] += dv * weight;
    }
}

// A row of both colours: the mean of what its neighbours differ by is added to each sample.
ALSO_FOR_AVX2 void smooth_row(const Planes& in, int row, Plane<const float> variance,
                              const DenoiseChromaSettings& settings, float* out_u, float* out_v, int width) {
    Scales scales;
    float noise[chunk];
    for (int begin = 0; begin < width; begin += chunk) {
        const int count = std::min(chunk, width - begin);
        const float *const y = in.y->row(row) + radius + begin, *const u = in.u->row(row) + radius + begin,
                           *const v = in.v->row(row) + radius + begin;
        for (int x = 0; x < count; ++x) noise[x] = noise_at(variance, begin + x, row) / 16;
        find_scales(y, u, v, noise, settings, scales, count);
        Sums sums{};
        for (int dy = -radius; dy <= radius; ++dy) {
            const int64_t down = in.y->nearest_row(row + dy) - in.y->row(row);
            for (int dx = -radius; dx <= radius; ++dx)
                add_neighbours(y, u, v, down + dx, scales, scales.near[std::abs(dx)],
                               scales.near[std::abs(dy)], sums, count);
        }
        for (int x = 0; x < count; ++x) {   // the sample's own weight is 1
            out_u[begin + x] = round_to_byte(u[x] + sums.u[x] / sums.weights[x]);
            out_v[begin + x] = round_to_byte(v[x] + sums.v[x] / sums.weights[x]);
        }
    }
}
}

void denoise_chroma(Nv12<const uint8_t> src, Plane<const float> variance,
                    const DenoiseChromaSettings& settings, Plane<uint8_t> out) {
    const ZelSize size{(src.luma.width + 3) / 4, (src.luma.height + 3) / 4};
    const ZelSize with_margins{size.width + 2 * radius, size.height};
    const Planes in{Image<float>(with_margins), Image<float>(with_margins), Image<float>(with_margins)};
    parallel_for(size.height, [&](int y) {
        may_throw(shrink_row<4, 1>)(src.luma, y, size.width, {in.y->row(y) + radius});
        may_throw(shrink_row<2, 2>)(src.chroma, y, size.width,
                                    {in.u->row(y) + radius, in.v->row(y) + radius});
    });
    const Image<float> u(size), v(size);
    parallel_for(size.height,
                 [&](int y) { smooth_row(in, y, variance, settings, u->row(y), v->row(y), size.width); });
    parallel_for(out.height, [&](int y) { may_throw(enlarge_row)(u, v, y, out.row(y), out.width); });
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
