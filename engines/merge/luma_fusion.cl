#include "core/look_up.clh"
#include "core/samples.clh"
#include "engines/merge/luma_fusion.clh"

CONSTANT_INT(columns_at_once, (2 * samples_at_once));   // of the larger one of two levels

// Half the size, rounded up
kernel void reduce(global const uint8_t* from, DevicePlane larger, global uint8_t* to, DevicePlane smaller) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    uint8_t loaded[5][columns_at_once + 3], down[columns_at_once + 3], across[samples_at_once];
    for (int i = 0; i < 5; ++i)
        load_bytes(from, larger, 2 * first - 2, 2 * y + i - 2, columns_at_once + 3, loaded[i]);
    const uint8_t* const rows[] = {loaded[0], loaded[1], loaded[2], loaded[3], loaded[4]};
    reduce_down(rows, columns_at_once + 3, down);
    reduce_across(down, samples_at_once, across);
    store_bytes(across, samples_at_once, to, smaller, first, y);
}

// `columns_at_once` samples of the next smaller level at this one's size, times 4. Below the smallest one are
// zeros.
static inline void expand(global const uint8_t* from, DevicePlane smaller, int first, int y, int16_t* to) {
    if (!smaller.width) {
        for (int i = 0; i < columns_at_once; ++i) to[i] = 0;
        return;
    }
    uint8_t loaded[3][samples_at_once + 2];
    int16_t down[samples_at_once + 2], pairs[samples_at_once + 1];
    for (int i = 0; i < 3; ++i)
        load_bytes(from, smaller, first - 1, y / 2 + i - 1, samples_at_once + 2, loaded[i]);
    const uint8_t* const rows[] = {loaded[0], loaded[1], loaded[2]};
    expand_down(rows, y, samples_at_once + 2, down);
    expand_across(down, columns_at_once, pairs, to);
}

// One level of the pyramids. A work item makes twice `samples_at_once` samples, since two of a row lie upon
// one of the next smaller level.
kernel void fuse(global const uint8_t* dark, DevicePlane dark_level, global const uint8_t* middle,
                 DevicePlane middle_level, global const uint8_t* bright, DevicePlane bright_level,
                 global const uint8_t* smaller_dark, global const uint8_t* smaller_middle,
                 global const uint8_t* smaller_bright, DevicePlane smaller,
                 global const uint8_t* smaller_result, constant int16_t* dark_weights,
                 constant int16_t* middle_weights, int gain, float by_most_bright, global uint8_t* to,
                 DevicePlane level) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    uint8_t a[columns_at_once], b[columns_at_once], c[columns_at_once], out[columns_at_once];
    int16_t smaller_a[columns_at_once], smaller_b[columns_at_once], smaller_c[columns_at_once],
        result[columns_at_once], of_dark[columns_at_once], of_middle[columns_at_once];
    load_bytes(dark, dark_level, 2 * first, y, columns_at_once, a);
    load_bytes(middle, middle_level, 2 * first, y, columns_at_once, b);
    load_bytes(bright, bright_level, 2 * first, y, columns_at_once, c);
    expand(smaller_dark, smaller, first, y, smaller_a);
    expand(smaller_middle, smaller, first, y, smaller_b);
    expand(smaller_bright, smaller, first, y, smaller_c);
    expand(smaller_result, smaller, first, y, result);
    look_up(dark_weights, a, of_dark, columns_at_once);
    look_up(middle_weights, b, of_middle, columns_at_once);
    const FusedRows rows = {a, b, c, smaller_a, smaller_b, smaller_c, result, of_dark, of_middle};
    fuse_samples(rows, gain, by_most_bright, columns_at_once, out);
    store_bytes(out, columns_at_once, to, level, 2 * first, y);
}
