#include "engines/enhance/denoise_chroma.h"

#include <vector>

#include "core/image.h"
#include "core/numbers.h"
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

// One channel of a plane, whose samples stand `step` apart, at 1 / factor of its size. 8-bit codes, whole
// numbers.
template <int factor, int step> Image<float> shrink(Plane<const uint8_t> src, int channel, ZelSize size) {
    constexpr int taps = 4 * factor;
    float weights[taps];
    for (int tap = 0; tap < taps; ++tap) weights[tap] = cubic((tap + 0.5f) / factor - 2) / factor;
    const auto first = [](int i) { return i * factor - 2 * factor + (factor + 1) / 2; };
    const int columns = src.width / step;

    Image<float> out(size);
    parallel_for(size.height, [&](int y) {
        std::vector<float> sums(src.width);
        for (int tap = 0; tap < taps; ++tap) {
            const uint8_t* const row = src.nearest_row(first(y) + tap);
            const float weight = weights[tap];
            for (int x = 0; x < src.width; ++x) sums[x] += row[x] * weight;
        }
        for (int x = 0; x < size.width; ++x) {
            float sum = 0;
            for (int tap = 0; tap < taps; ++tap)
                sum += weights[tap] * sums[within(first(x) + tap, columns) * step + channel];
            out->row(y)[x] = round_to_byte(sum);
        }
    });
    return out;
}

// Twice as many samples in each direction, into one channel of interleaved colour.
void enlarge(Plane<const float> src, Plane<uint8_t> out, int channel) {
    // The first of a pair of new samples lies a quarter before the old one, the second a quarter behind it.
    const float near = cubic(0.25f), next = cubic(0.75f), far = cubic(1.25f), farthest = cubic(1.75f);
    const float weights[2][4] = {{farthest, next, near, far}, {far, near, next, farthest}};
    parallel_for(out.height, [&](int y) {
        std::vector<float> sums(src.width);
        for (int tap = 0; tap < 4; ++tap) {
            const float* const row = src.nearest_row(y / 2 + y % 2 - 2 + tap);
            for (int x = 0; x < src.width; ++x) sums[x] += row[x] * weights[y % 2][tap];
        }
        for (int x = 0; x < out.width / 2; ++x) {
            float sum = 0;
            for (int tap = 0; tap < 4; ++tap)
                sum += weights[x % 2][tap] * sums[within(x / 2 + x % 2 - 2 + tap, src.width)];
            out.row(y)[2 * x + channel] = round_to_byte(sum);
        }
    });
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

struct Planes {
    Image<float> y, u, v;   // in 8-bit codes
};

// Both colours of one sample: the mean of what its neighbours differ by, added to it.
void smooth(const Planes& in, int x, int y, float noise, const DenoiseChromaSettings& settings, float& u,
            float& v) {
    const auto scale = [noise](float deviations) {   // never 0, since it divides
        return std::max(noise * 2 * deviations * deviations, 1e-20f);
    };
    const float distance_scale = scale(settings.distance);
    const float luma_scale = scale(settings.luma), chroma_scale = scale(settings.chroma);
    const float centre_y = in.y->row(y)[x], centre_u = in.u->row(y)[x], centre_v = in.v->row(y)[x];

    // Grey in the shadows has no edges of colour to enhance.
    const auto squared = [](float codes) { return codes * codes / 65536; };
    const float grey =
        std::exp(-(squared(centre_y) / 2 + (squared(centre_u - 128) + squared(centre_v - 128)) / 0.08f));
    const float push = (1 - grey) * settings.edge_enhancement;

    float near[2 * radius * radius + 1];   // by the square of the distance
    for (int i = 0; i <= 2 * radius * radius; ++i)
        near[i] = std::exp(-static_cast<float>(i) / distance_scale);

    float weights = 0, sum_u = 0, sum_v = 0;
    for (int dy = -radius; dy <= radius; ++dy) {
        const int row = within(y + dy, in.y->height);
        const float *const luma = in.y->row(row), *const us = in.u->row(row), *const vs = in.v->row(row);
        for (int dx = -radius; dx <= radius; ++dx) {
            const int column = within(x + dx, in.y->width);
            const float du = us[column] - centre_u, dv = vs[column] - centre_v;
            const float unlike =
                squared(luma[column] - centre_y) / luma_scale + (squared(du) + squared(dv)) / chroma_scale;
            const float weight = near[dx * dx + dy * dy] * (std::exp(-unlike) * (1 + push) - push);
            weights += std::abs(weight);
            sum_u += du * weight;
            sum_v += dv * weight;
        }
    }
    u = round_to_byte(centre_u + sum_u / weights);   // the sample's own weight is 1
    v = round_to_byte(centre_v + sum_v / weights);
}
}

void denoise_chroma(Nv12<const uint8_t> src, Plane<const float> variance,
                    const DenoiseChromaSettings& settings, Plane<uint8_t> out) {
    const ZelSize size{(src.luma.width + 3) / 4, (src.luma.height + 3) / 4};
    const Planes in{shrink<4, 1>(src.luma, 0, size), shrink<2, 2>(src.chroma, 0, size),
                    shrink<2, 2>(src.chroma, 1, size)};
    const Image<float> u(size), v(size);
    parallel_for(size.height, [&](int y) {
        for (int x = 0; x < size.width; ++x)
            smooth(in, x, y, noise_at(variance, x, y) / 16, settings, u->row(y)[x], v->row(y)[x]);
    });
    enlarge(u, out, 0);
    enlarge(v, out, 1);
}
