#include "engines/merge/blend.clh"

// The mean luma of each block and its surroundings, from 0 to 1
kernel void block_luma(PLANE_ARGUMENTS(const uint8_t, luma), int is_warped, PLANE_ARGUMENTS(float, means)) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    const int end = min(first + samples_at_once, means_plane.width);
    for (int block = first; block < end; ++block) {
        const int left = block * noise_block - noise_block / 2, top = y * noise_block - noise_block / 2;
        const bool inside = left >= 0 && left + 2 * noise_block <= luma_plane.width;
        uint16_t columns[2 * noise_block] = {0};
        int sum = 0;
        for (int i = 0; i < 2 * noise_block; ++i) {
            const uint8_t weight = triangle(i);
            global const uint8_t* const row =
                luma + place(luma_plane, 0, clamp(top + i, 0, luma_plane.height - 1));
            if (inside)
                for (int x = 0; x < 2 * noise_block; ++x) columns[x] += row[left + x] * weight;
            else
                for (int x = 0; x < 2 * noise_block; ++x)
                    columns[x] += row[clamp(left + x, 0, luma_plane.width - 1)] * weight;
        }
        for (int x = 0; x < 2 * noise_block; ++x) sum += columns[x] * triangle(x);
        means[place(means_plane, block, y)] = sum * (1.0f / (1 << 22)) + is_warped * half_level;
    }
}

// The weights of a row's samples, interpolated between the centres of blocks. `together` neighbours lie
// between the same centres.
static inline void find_weights(global const uint8_t* map, DevicePlane blocks, int first, int y, int channels,
                                int16_t* weights) {
    const int per_block = noise_block / channels, row = y + per_block / 2;
    const int part = part_of_way(row % per_block, per_block);
    global const uint8_t* const above = map + place(blocks, 0, max(row / per_block - 1, 0));
    global const uint8_t* const below = map + place(blocks, 0, min(row / per_block, blocks.height - 1));
    const int together = min(samples_at_once, noise_block / 2);
    for (int i = 0; i < samples_at_once; i += together) {
        const int position = first + i + noise_block / 2;
        const int left = clamp(position / noise_block - 1, 0, blocks.width - 1),
                  right = min(position / noise_block, blocks.width - 1);
        const int16_t before = weight_between(above[left], below[left], part),
                      after = weight_between(above[right], below[right], part);
        for (int k = 0; k < together; ++k)
            weights[i + k] = weight_between(before, after,
                                            part_of_way((position + k) % noise_block / channels, per_block));
    }
}

// Colour has two samples to a pixel.
kernel void blend(PLANE_ARGUMENTS(const uint8_t, base), PLANE_ARGUMENTS(const uint8_t, second),
                  PLANE_ARGUMENTS(const uint8_t, second_map), PLANE_ARGUMENTS(const uint8_t, third),
                  PLANE_ARGUMENTS(const uint8_t, third_map), BlendedThree how, PLANE_ARGUMENTS(uint8_t, to)) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    if (first >= to_plane.width) return;
    int16_t second_weights[samples_at_once], third_weights[samples_at_once];
    if (how.channels == 1) {   // Told the number, the compiler has no need to divide by it for each weight.
        find_weights(second_map, second_map_plane, first, y, 1, second_weights);
        find_weights(third_map, third_map_plane, first, y, 1, third_weights);
    } else {
        find_weights(second_map, second_map_plane, first, y, 2, second_weights);
        find_weights(third_map, third_map_plane, first, y, 2, third_weights);
    }
    base += place(base_plane, first, y);
    second += place(second_plane, first, y);
    third += place(third_plane, first, y);
    to += place(to_plane, first, y);
    const int count = min(samples_at_once, to_plane.width - first);
    for (int i = 0; i < count; ++i) {
        int sum = base[i] * how.base_weight / 256;
        sum = add_weighted(sum, without_change(second[i], base[i], how.noise), second_weights[i]);
        sum = add_weighted(sum, without_change(third[i], base[i], how.noise), third_weights[i]);
        to[i] = normalised(sum, how.base_weight + second_weights[i] + third_weights[i],
                           how.second_is_warped * second_weights[i] + how.third_is_warped * third_weights[i]);
    }
}
