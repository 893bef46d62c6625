#include "engines/enhance/denoise_luma.h"

#include "core/log.h"
#include "core/numbers.h"
#include "core/vector_code.h"
#include "engines/enhance/denoise_luma.clh"
#include "platform/parallel.h"

DenoiseLumaSettings::DenoiseLumaSettings(int luma_nr_strength) {
    const float strength = ko_qv_map_clamped_log(0, 255, 0.125f, 8, luma_nr_strength);
    noise_boost = 0.5f * strength;
    detail_threshold = static_cast<float>(0.125 / std::sqrt(static_cast<double>(strength)));
    direction_gain = std::trunc(512 * strength);
}

namespace {
constexpr int columns = samples_at_once;
constexpr int rows = 32;   // of a tile, which stays in the first-level cache

// Packed samples with those around them. Beyond the plane's edges, the last ones repeat.
struct Tile {
    LumaRow at[rows + 2 * luma_radius];

    Tile(Plane<const uint8_t> src, int first_column, int first_row) {
        const int left = first_column - luma_radius;
        const bool inside = left >= 0 && left + columns + 2 * luma_radius <= src.width;
        for (int y = 0; y < rows + 2 * luma_radius; ++y) {
            const uint8_t* const row = src.nearest_row(first_row - luma_radius + y);
            for (int x = 0; x < columns + 2 * luma_radius; ++x)
                at[y][x] = packed(row[inside ? left + x : std::clamp(left + x, 0, src.width - 1)]);
        }
    }
};

// The noise at each pixel of a row, interpolated between the centres of blocks. Begins half a block early.
void find_noise(Plane<const float> variance, int first_column, int y, float boost, float* noise) {
    const int position = y + noise_block / 2;
    const float* const above = variance.nearest_row(position / noise_block - 1);
    const float* const below = variance.nearest_row(position / noise_block);
    const auto at = [&](int x) {
        const int column = std::clamp(x, 0, variance.width - 1);
        return noise_between(above[column], below[column], position, noise_block) * (boost * luma_white);
    };
    for (int i = 0; i <= columns / noise_block; ++i) {
        const float left = at(first_column / noise_block + i - 1), right = at(first_column / noise_block + i);
        for (int x = 0; x < noise_block; ++x)
            noise[i * noise_block + x] = noise_between(left, right, x, noise_block);
    }
}

VECTOR_CODE void denoise_band(Plane<const uint8_t> src, Plane<const float> variance,
                              const DenoiseLumaSettings& settings, int begin, int end, Plane<uint8_t> out) {
    for (int left = 0; left < out.width; left += columns) {
        const Tile tile(src, left, begin);
        for (int y = begin; y < end; ++y) {
            float noise[columns + noise_block];
            find_noise(variance, left, y, settings.noise_boost, noise);
            uint8_t denoised[columns];
            const uint32_t* const samples = tile.at[luma_radius + y - begin];
            LumaRow column_sums;
            for (int x = 0; x < luma_row; ++x) column_sums[x] = sum_of_column(samples + x);
            denoise_luma_row(samples + luma_radius, column_sums + luma_radius, noise + noise_block / 2,
                             settings, denoised);
            std::copy_n(denoised, std::min(columns, out.width - left), out.row(y) + left);
        }
    }
}
}

void denoise_luma(Plane<const uint8_t> src, Plane<const float> variance, const DenoiseLumaSettings& settings,
                  Plane<uint8_t> out) {
    parallel_for_bands(out.height, rows,
                       [&](int begin, int end) { denoise_band(src, variance, settings, begin, end, out); });
}

void log_sfnr_luma_settings(const DenoiseLumaSettings& s) {
    log_settings("KO_QV_SFNR_LUMA", {{"radius", luma_radius},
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
