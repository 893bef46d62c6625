#include "engines/enhance/denoise_luma.clh"

static inline float noise_at(global const float* variance, DevicePlane blocks, float boost, int x, int y) {
    const int column = x + noise_block / 2, row = y + noise_block / 2;
    const int left = max(column / noise_block - 1, 0), right = min(column / noise_block, blocks.width - 1),
              top = max(row / noise_block - 1, 0), bottom = min(row / noise_block, blocks.height - 1);
    const float before = noise_between(variance[place(blocks, left, top)],
                                       variance[place(blocks, left, bottom)], row, noise_block) *
                         (boost * luma_white),
                after = noise_between(variance[place(blocks, right, top)],
                                      variance[place(blocks, right, bottom)], row, noise_block) *
                        (boost * luma_white);
    return noise_between(before, after, column, noise_block);
}

kernel void denoise_luma(global const uint8_t* from, DevicePlane source, global const float* variance,
                         DevicePlane blocks, DenoiseLumaStrengths strengths, global uint8_t* to,
                         DevicePlane destination) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    if (first >= destination.width) return;
    const int left = first - luma_radius;
    const bool inside = left >= 0 && left + samples_at_once + 2 * luma_radius <= source.width;
    LumaRow rows[luma_window];
    for (int i = 0; i < luma_window; ++i) {
        global const uint8_t* const row =
            from + place(source, 0, clamp(y - luma_radius + i, 0, source.height - 1));
        if (inside)
            for (int x = 0; x < samples_at_once + 2 * luma_radius; ++x) rows[i][x] = packed(row[left + x]);
        else
            for (int x = 0; x < samples_at_once + 2 * luma_radius; ++x)
                rows[i][x] = packed(row[clamp(left + x, 0, source.width - 1)]);
    }
    float noise[samples_at_once];
    for (int i = 0; i < samples_at_once; ++i)
        noise[i] = noise_at(variance, blocks, strengths.noise_boost, first + i, y);
    uint8_t denoised[samples_at_once];
    denoise_luma_row(rows, noise, strengths, denoised);
    const int count = min(samples_at_once, destination.width - first);
    for (int i = 0; i < count; ++i) to[place(destination, first + i, y)] = denoised[i];
}
