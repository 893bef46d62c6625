#include "engines/enhance/denoise_luma.clh"

#include "core/samples.clh"
#include "engines/enhance/noise_map.clh"

kernel void denoise_luma(PLANE_ARGUMENTS(const uint8_t, from), PLANE_ARGUMENTS(const float, variance),
                         DenoiseLumaStrengths strengths, PLANE_ARGUMENTS(uint8_t, to)) {
    // A group shares its samples, and those around them.
    local LumaRow samples[luma_window], column_sums;
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    // A processor's groups have one item. Told so, compilers make vector code.
    const int item = get_local_id(0), items = samples_at_once == 1 ? get_local_size(0) : 1;
    const int own = item * samples_at_once, left = first - own - luma_radius;
    const bool inside = left >= 0 && left + luma_row <= from_plane.width;
    for (int i = 0; i < luma_window; ++i) {
        global const uint8_t* const row =
            from + place(from_plane, 0, clamp(y - luma_radius + i, 0, from_plane.height - 1));
        if (inside)
            for (int x = item; x < luma_row; x += items) samples[i][x] = packed(row[left + x]);
        else
            for (int x = item; x < luma_row; x += items)
                samples[i][x] = packed(row[clamp(left + x, 0, from_plane.width - 1)]);
    }
    for (int x = item; x < luma_row; x += items) column_sums[x] = sum_of_column(samples[luma_radius] + x);
    barrier(CLK_LOCAL_MEM_FENCE);
    if (first >= to_plane.width) return;

    float noise[samples_at_once];
    for (int i = 0; i < samples_at_once; ++i)
        noise[i] =
            noise_at(variance, variance_plane, noise_block, strengths.noise_boost * luma_white, first + i, y);
    uint8_t denoised[samples_at_once];
    denoise_luma_row(samples[luma_radius] + luma_radius + own, column_sums + luma_radius + own, noise,
                     strengths, denoised);
    store_bytes(denoised, samples_at_once, to, to_plane, first, y);
}
