#include "engines/enhance/denoise_luma.h"

#include <vector>

#include "core/image.h"
#include "core/numbers.h"
#include "platform/parallel.h"

DenoiseLumaSettings::DenoiseLumaSettings(int luma_nr_strength) {
    const float strength = ko_qv_map_clamped_log(0, 255, 0.125f, 8, luma_nr_strength);
    noise_boost = 0.5f * strength;
    detail_threshold = static_cast<float>(0.125 / std::sqrt(static_cast<double>(strength)));
    direction_gain = std::trunc(512 * strength);
}

namespace {
constexpr int full_lines = 4;   // of eight; the others take every second sample
constexpr int radius = 4, square = (2 * radius + 1) * (2 * radius + 1), block = 8;
constexpr int chunk = 256;   // columns whose sums stay in the first-level cache

// Sums of samples and of their squares: mean and variance follow from them without a second look at the
// pixels.
struct Sums {
    uint16_t samples[chunk + 2 * radius];
    int32_t squares[chunk + 2 * radius];
};

// Of `taps` samples for each column, the first of which stand at at[0] to at[taps - 1].
template <int taps> void add_up(const uint8_t* const (&at)[taps], Sums& sums, int count) {
#pragma GCC ivdep   // samples and sums are apart
    for (int x = 0; x < count; ++x) {
        uint16_t samples = 0;
        int32_t squares = 0;
        for (int k = 0; k < taps; ++k) {
            const uint16_t sample = at[k][x];
            samples += sample;
            squares += static_cast<uint16_t>(sample * sample);
        }
        sums.samples[x] = samples;
        sums.squares[x] = squares;
    }
}

// Along a line that moves by dx, dy half pixels at a time, from `-radius` to `radius` steps.
template <int taps>
void add_up_line(const uint8_t* centre, int stride, int dx, int dy, Sums& sums, int count) {
    const uint8_t* at[taps];
    constexpr int step = taps > radius + 1 ? 1 : 2;
    for (int k = 0; k < taps; ++k) {
        const int t = -radius + k * step;
        at[k] = centre + t * dy / 2 * stride + t * dx / 2;
    }
    add_up(at, sums, count);
}

// The squares around each sample, from the sums of their columns.
void add_up_columns(const Sums& columns, Sums& around, int count) {
    for (int x = 0; x < count; ++x) {
        uint16_t samples = 0;
        int32_t squares = 0;
        for (int k = 0; k <= 2 * radius; ++k) {
            samples += columns.samples[x + k];
            squares += columns.squares[x + k];
        }
        around.samples[x] = samples;
        around.squares[x] = squares;
    }
}

// How much of a pixel stays: nothing where its surroundings vary as the noise does.
float kept(float variance, float noise, float most) {
    const float beyond = variance - noise, share = beyond / (noise + beyond);
    return share > 0 ? std::min(share, most) : 0;   // 0 / 0 counts as 0
}

void mix(const uint8_t* src, const Sums& around, const Sums (&lines)[8], const float* noise,
         float detail_threshold, float direction_gain, uint8_t* out, int count) {
    for (int x = 0; x < count; ++x) {
        // Of the line whose samples differ least. Variances are in squares of 8-bit codes.
        float line_mean = 0, line_variance = 3e38f;
#pragma GCC unroll 8
        for (int k = 0; k < 8; ++k) {
            const float taps = k < full_lines ? 2 * radius + 1 : radius + 1;
            const float mean = lines[k].samples[x] / taps,
                        variance = lines[k].squares[x] / taps - mean * mean;
            line_mean = variance < line_variance ? mean : line_mean;
            line_variance = std::min(line_variance, variance);
        }
        const float sample = src[x], mean = static_cast<float>(around.samples[x]) / square;
        const float squares = static_cast<float>(around.squares[x]) / square;
        const float variance = squares - mean * mean, about_sample = squares - sample * sample;
        const float detail = std::min(std::abs(variance - about_sample) / detail_threshold, 1.0f);
        const float mixed = variance * (1 - detail) + about_sample * detail;
        const float along = std::min(std::max(0.0f, (mixed - noise[x]) * direction_gain), 1.0f);
        const float keep =
            kept(line_variance, noise[x], 0.8f) * along + kept(variance, noise[x], 0.9f) * (1 - along);
        out[x] = round_to_byte(keep * sample + (1 - keep) * (along * line_mean + (1 - along) * mean));
    }
}

// A row of the noise at the resolution of pixels.
void noise_row(Plane<const float> variance, int y, float factor, float* noise, int begin, int count) {
    const int position = 2 * y + 1 + block;
    const float part = static_cast<float>(position % (2 * block)) / (2 * block);
    const int below = position / (2 * block);
    const float *const first = variance.nearest_row(below - 1), *const second = variance.nearest_row(below);
    const auto at = [&](int x) {
        const int column = std::clamp(x, 0, variance.width - 1);
        return (first[column] * (1 - part) + second[column] * part) * factor;
    };
    for (int x = 0; x < count; ++x) {
        const int across = 2 * (begin + x) + 1 + block;
        const float share = static_cast<float>(across % (2 * block)) / (2 * block);
        noise[x] = at(across / (2 * block) - 1) * (1 - share) + at(across / (2 * block)) * share;
    }
}

// With its edges repeated `radius` times on every side.
Image<uint8_t> padded(Plane<const uint8_t> src) {
    Image<uint8_t> copy({src.width + 2 * radius, src.height + 2 * radius});
    parallel_for(copy->height, [&](int y) {
        const uint8_t* const from = src.nearest_row(y - radius);
        uint8_t* const to = copy->row(y);
        std::fill_n(to, radius, from[0]);
        std::copy_n(from, src.width, to + radius);
        std::fill_n(to + radius + src.width, radius, from[src.width - 1]);
    });
    return copy;
}
}

void denoise_luma(Plane<const uint8_t> src, Plane<const float> variance, const DenoiseLumaSettings& settings,
                  Plane<uint8_t> out) {
    constexpr float white = 65536;   // variances count in squares of 8-bit codes
    const Image<uint8_t> source = padded(src);
    const int stride = source->stride;
    parallel_for(out.height, [&](int y) {
        Sums lines[8], columns, around;
        float noise[chunk];
        for (int begin = 0; begin < out.width; begin += chunk) {
            const int count = std::min(chunk, out.width - begin);
            const uint8_t* const centre = source->row(y + radius) + radius + begin;
            constexpr int full = 2 * radius + 1, sparse = radius + 1;
            add_up_line<full>(centre, stride, 2, 0, lines[0], count);
            add_up_line<full>(centre, stride, 0, 2, lines[1], count);
            add_up_line<full>(centre, stride, 2, 2, lines[2], count);
            add_up_line<full>(centre, stride, -2, 2, lines[3], count);
            add_up_line<sparse>(centre, stride, 1, 2, lines[4], count);
            add_up_line<sparse>(centre, stride, 1, -2, lines[5], count);
            add_up_line<sparse>(centre, stride, 2, 1, lines[6], count);
            add_up_line<sparse>(centre, stride, 2, -1, lines[7], count);
            add_up_line<full>(centre - radius, stride, 0, 2, columns, count + 2 * radius);
            add_up_columns(columns, around, count);
            noise_row(variance, y, settings.noise_boost * white, noise, begin, count);
            mix(src.row(y) + begin, around, lines, noise, settings.detail_threshold * white,
                settings.direction_gain / white, out.row(y) + begin, count);
        }
    });
}
