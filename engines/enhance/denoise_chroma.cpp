#include "engines/enhance/denoise_chroma.h"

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
constexpr int radius = chroma_radius;

// A row at 1 / factor of its size. Channels are interleaved; each gets a row of its own, in 8-bit codes and
// whole numbers, whose ends are repeated `radius` times.
template <int factor, int channels>
VECTOR_CODE void shrink_row(Plane<const uint8_t> src, int y, int width, float* const (&out)[channels]) {
    constexpr int taps = 4 * factor, margin = 3 * factor, before = 2 * factor - (factor + 1) / 2;
    float weights[taps];
    for (int tap = 0; tap < taps; ++tap) weights[tap] = reducing_weight(tap, factor);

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
VECTOR_CODE void enlarge_row(Plane<const float> u, Plane<const float> v, int y, uint8_t* out, int samples) {
    float weights[2][4];
    for (int second = 0; second < 2; ++second)
        for (int tap = 0; tap < 4; ++tap) weights[second][tap] = enlarging_weight(tap, second);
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

// Reduced planes in 8-bit codes, with their edges repeated `radius` times to the left and to the right
struct Planes {
    Image<float> y, u, v;
};

VECTOR_CODE void smooth_row(const Planes& in, int row, Plane<const float> variance,
                            const DenoiseChromaSettings& settings, float* out_u, float* out_v, int width) {
    const DevicePlane blocks{0, variance.width, variance.height, variance.stride / int{sizeof(float)}};
    int rows[2 * radius + 1];
    for (int i = 0; i <= 2 * radius; ++i) rows[i] = in.y->nearest_row(row + i - radius) - in.y->row(row);
    for (int begin = 0; begin < width; begin += samples_at_once) {
        const int count = std::min(samples_at_once, width - begin);
        float noise[samples_at_once];
        for (int x = 0; x < count; ++x)
            noise[x] = noise_of_sample(variance.data, blocks, begin + x, row) / 16;
        const int first = radius + begin;
        smooth_chroma_row(in.y->row(row) + first, in.u->row(row) + first, in.v->row(row) + first, rows, noise,
                          settings, out_u + begin, out_v + begin, count);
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
