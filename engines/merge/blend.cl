#include "engines/merge/blend.clh"

// The mean luma of each block and its surroundings, from 0 to 1
kernel void block_luma(global const uint8_t* from, DevicePlane source, int is_warped, global float* to,
                       DevicePlane blocks) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    const int end = min(first + samples_at_once, blocks.width);
    for (int block = first; block < end; ++block) {
        const int left = block * noise_block - noise_block / 2, top = y * noise_block - noise_block / 2;
        const bool inside = left >= 0 && left + 2 * noise_block <= source.width;
        uint16_t columns[2 * noise_block] = {0};
        int sum = 0;
        for (int i = 0; i < 2 * noise_block; ++i) {
            const uint8_t weight = triangle(i);
            global const uint8_t* const row = from + place(source, 0, clamp(top + i, 0, source.height - 1));
            if (inside)
                for (int x = 0; x < 2 * noise_block; ++x) columns[x] += row[left + x] * weight;
            else
                for (int x = 0; x < 2 * noise_block; ++x)
                    columns[x] += row[clamp(left + x, 0, source.width - 1)] * weight;
        }
        for (int x = 0; x < 2 * noise_block; ++x) sum += columns[x] * triangle(x);
        to[place(blocks, block, y)] = sum * (1.0f / (1 << 22)) + is_warped * half_level;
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
kernel void blend(global const uint8_t* base, DevicePlane base_plane, global const uint8_t* second,
                  DevicePlane second_plane, global const uint8_t* third, DevicePlane third_plane,
                  global const uint8_t* second_map, DevicePlane second_blocks,
                  global const uint8_t* third_map, DevicePlane third_blocks, int second_is_warped,
                  int third_is_warped, int base_weight, int channels, int noise, global uint8_t* to,
                  DevicePlane destination) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    if (first >= destination.width) return;
    int16_t second_weights[samples_at_once], third_weights[samples_at_once];
    if (channels == 1) {   // Told the number, the compiler has no need to divide by it for each weight.
        find_weights(second_map, second_blocks, first, y, 1, second_weights);
        find_weights(third_map, third_blocks, first, y, 1, third_weights);
    } else {
        find_weights(second_map, second_blocks, first, y, 2, second_weights);
        find_weights(third_map, third_blocks, first, y, 2, third_weights);
    }
    base += place(base_plane, first, y);
    second += place(second_plane, first, y);
    third += place(third_plane, first, y);
    to += place(destination, first, y);
    const int count = min(samples_at_once, destination.width - first);
    for (int i = 0; i < count; ++i) {
        int sum = base[i] * base_weight / 256;
        sum = add_weighted(sum, without_change(second[i], base[i], noise), second_weights[i]);
        sum = add_weighted(sum, without_change(third[i], base[i], noise), third_weights[i]);
        to[i] = normalised(sum, base_weight + second_weights[i] + third_weights[i],
                           second_is_warped * second_weights[i] + third_is_warped * third_weights[i]);
    }
}
