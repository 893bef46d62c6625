#include "engines/enhance/denoise_luma.h"

#include "core/log.h"
#include "core/numbers.h"
#include "core/vector_code.h"
#include "platform/parallel.h"

DenoiseLumaSettings::DenoiseLumaSettings(int luma_nr_strength) {
    const float strength = ko_qv_map_clamped_log(0, 255, 0.125f, 8, luma_nr_strength);
    noise_boost = 0.5f * strength;
    detail_threshold = static_cast<float>(0.125 / std::sqrt(static_cast<double>(strength)));
    direction_gain = std::trunc(512 * strength);
}

namespace {
constexpr int radius = 4, block = 8;
constexpr int columns = 64, rows = 32;   // of a tile, which stays in the first-level cache

// A sample and its square in one number: the sum of nine has room for both, and takes one addition for each.
uint32_t packed(uint32_t sample) { return sample | sample * sample << 12; }
constexpr int sample_bits = 4095;

// Packed samples with those around them. Beyond the plane's edges, the last ones repeat.
struct Tile {
    uint32_t at[rows + 2 * radius][columns + 2 * radius];

    Tile(Plane<const uint8_t> src, int first_column, int first_row) {
        const int left = first_column - radius;
        const bool inside = left >= 0 && left + columns + 2 * radius <= src.width;
        for (int y = 0; y < rows + 2 * radius; ++y) {
            const uint8_t* const row = src.nearest_row(first_row - radius + y);
            for (int x = 0; x < columns + 2 * radius; ++x)
                at[y][x] = packed(row[inside ? left + x : std::clamp(left + x, 0, src.width - 1)]);
        }
    }
};

// Sums along a line through each sample, which moves by dx, dy half pixels at a time. Half of the lines meet
// whole pixels at every second step only.
template <int dx, int dy, int count = columns> void add_up(const uint32_t* centre, uint32_t (&sums)[count]) {
    constexpr int step = dx % 2 || dy % 2 ? 2 : 1, stride = columns + 2 * radius;
    for (int x = 0; x < count; ++x) {
        uint32_t sum = 0;
        for (int t = -radius; t <= radius; t += step) sum += centre[t * dy / 2 * stride + t * dx / 2 + x];
        sums[x] = sum;
    }
}

// How much of a pixel stays: nothing where its surroundings vary as the noise does.
float kept(float variance, float noise, float most) {
    const float beyond = variance - noise, share = beyond / (noise + beyond);
    return share > 0 ? std::min(share, most) : 0;   // 0 / 0 counts as 0
}

// The noise at each pixel of a row, half a block early: from the centre of one block to that of the next
void find_noise(Plane<const float> variance, int first_column, int y, float factor, float* noise) {
    constexpr float part[block] = {1 / 16.0f, 3 / 16.0f,  5 / 16.0f,  7 / 16.0f,
                                   9 / 16.0f, 11 / 16.0f, 13 / 16.0f, 15 / 16.0f};
    const int position = y + block / 2;
    const float *const above = variance.nearest_row(position / block - 1),
                       *const below = variance.nearest_row(position / block), down = part[position % block];
    const auto at = [&](int x) {
        const int column = std::clamp(x, 0, variance.width - 1);
        return (above[column] * (1 - down) + below[column] * down) * factor;
    };
    for (int i = 0; i <= columns / block; ++i) {
        const float left = at(first_column / block + i - 1), right = at(first_column / block + i);
        for (int x = 0; x < block; ++x) noise[i * block + x] = left * (1 - part[x]) + right * part[x];
    }
}

// `centre` points to the row's first sample in its tile.
ALSO_FOR_AVX2 void denoise_row(const uint32_t* centre, const float* noise, float detail_threshold,
                               float direction_gain, uint8_t* out) {
    constexpr int lines = 8, full_lines = 4;
    uint32_t sums[lines][columns], down[columns + 2 * radius];
    add_up<0, 2>(centre - radius, down);
    add_up<2, 0>(centre, sums[0]);
    std::copy_n(down + radius, columns, sums[1]);
    add_up<2, 2>(centre, sums[2]);
    add_up<-2, 2>(centre, sums[3]);
    add_up<1, 2>(centre, sums[4]);
    add_up<1, -2>(centre, sums[5]);
    add_up<2, 1>(centre, sums[6]);
    add_up<2, -1>(centre, sums[7]);

    for (int x = 0; x < columns; ++x) {
        // Of the line whose samples differ least. Variances are in squares of 8-bit codes.
        float line_mean = 0, line_variance = 3e38f;
#pragma GCC unroll 8
        for (int k = 0; k < lines; ++k) {
            const float taps = k < full_lines ? 2 * radius + 1 : radius + 1;
            const float mean = static_cast<int>(sums[k][x] & sample_bits) / taps,
                        variance = static_cast<int>(sums[k][x] >> 12) / taps - mean * mean;
            line_mean = variance < line_variance ? mean : line_mean;
            line_variance = std::min(line_variance, variance);
        }
        int samples = 0, squares = 0;   // of the square around the pixel
#pragma GCC unroll 9
        for (int k = 0; k <= 2 * radius; ++k) {
            samples += down[x + k] & sample_bits;
            squares += down[x + k] >> 12;
        }
        constexpr float area = (2 * radius + 1) * (2 * radius + 1);
        const float sample = static_cast<int>(centre[x] & sample_bits), mean = samples / area;
        const float variance = squares / area - mean * mean, about_sample = squares / area - sample * sample;
        const float detail = std::min(std::abs(variance - about_sample) / detail_threshold, 1.0f);
        const float mixed = variance * (1 - detail) + about_sample * detail;
        const float along = std::min(std::max(0.0f, (mixed - noise[x]) * direction_gain), 1.0f);
        const float keep =
            kept(line_variance, noise[x], 0.8f) * along + kept(variance, noise[x], 0.9f) * (1 - along);
        out[x] = round_to_byte(keep * sample + (1 - keep) * (along * line_mean + (1 - along) * mean));
    }
}
}

void denoise_luma(Plane<const uint8_t> src, Plane<const float> variance, const DenoiseLumaSettings& settings,
                  Plane<uint8_t> out) {
    constexpr float white = 65536;   // variances count in squares of 8-bit codes
    parallel_for_bands(out.height, rows, [&](int begin, int end) {
        for (int left = 0; left < out.width; left += columns) {
            const Tile tile(src, left, begin);
            for (int y = begin; y < end; ++y) {
                float noise[columns + block];
                find_noise(variance, left, y, settings.noise_boost * white, noise);
                uint8_t denoised[columns];
                denoise_row(&tile.at[y - begin + radius][radius], noise + block / 2,
                            settings.detail_threshold * white, settings.direction_gain / white, denoised);
                std::copy_n(denoised, std::min(columns, out.width - left), out.row(y) + left);
            }
        }
    });
}

void log_sfnr_luma_settings(const DenoiseLumaSettings& s) {
    log_settings("KO_QV_SFNR_LUMA", {{"radius", radius},
                                     {"num_pyr_lvl", 1},
                                     {"nr_boost", s.noise_boost},
                                     {"lnorm", 2},
                                     {"var_coeff_offset", 1.0f},
                                     {"var_thr_min_dir", 0.0f},
                                     {"var_thr_max_dir", 0.8f},
                                     {"var_thr_min_avg", 0.0f},
                                     {"var_thr_max_avg", 0.9f},
                                     {"gain_dir", static_cast<int>(s.direction_gain)},
                                     {"detail_thr", s.detail_threshold},
                                     {"detail_level_offset", 0.0f},
                                     {"use_aux_dirs", 1}});
}
