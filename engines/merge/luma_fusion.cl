#include "engines/merge/luma_fusion.clh"

CONSTANT_INT(columns_at_once, (2 * samples_at_once));   // of the larger one of two levels

// Half the size, rounded up
kernel void reduce(global const uint8_t* from, DevicePlane larger, global uint8_t* to, DevicePlane smaller) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    global const uint8_t* rows[5];
    for (int i = 0; i < 5; ++i) rows[i] = from + place(larger, 0, clamp(2 * y + i - 2, 0, larger.height - 1));
    uint8_t down[columns_at_once + 3], across[samples_at_once];
    const int left = 2 * first - 2;
    if (left >= 0 && left + columns_at_once + 3 <= larger.width)
        for (int i = 0; i < columns_at_once + 3; ++i)
            down[i] = reduced(rows[0][left + i], rows[1][left + i], rows[2][left + i], rows[3][left + i],
                              rows[4][left + i]);
    else
        for (int i = 0; i < columns_at_once + 3; ++i) {
            const int x = clamp(left + i, 0, larger.width - 1);
            down[i] = reduced(rows[0][x], rows[1][x], rows[2][x], rows[3][x], rows[4][x]);
        }
    for (int i = 0; i < samples_at_once; ++i)
        across[i] = reduced(down[2 * i], down[2 * i + 1], down[2 * i + 2], down[2 * i + 3], down[2 * i + 4]);
    const int count = min(samples_at_once, smaller.width - first);
    for (int i = 0; i < count; ++i) to[place(smaller, first + i, y)] = across[i];
}

// `count` samples from column `first` on. Beyond the edges, the outermost ones repeat.
static inline void load(global const uint8_t* from, DevicePlane level, int first, int y, int count,
                        uint8_t* to) {
    global const uint8_t* const row = from + place(level, 0, clamp(y, 0, level.height - 1));
    if (first >= 0 && first + count <= level.width)
        for (int i = 0; i < count; ++i) to[i] = row[first + i];
    else
        for (int i = 0; i < count; ++i) to[i] = row[clamp(first + i, 0, level.width - 1)];
}

// What lies below `columns_at_once` samples, times 4: nothing, if there is no such level.
static inline void expand(global const uint8_t* from, DevicePlane smaller, int first, int y, int16_t* to) {
    int16_t down[samples_at_once + 2];
    if (!smaller.width) {
        for (int i = 0; i < columns_at_once; ++i) to[i] = 0;
        return;
    }
    uint8_t above[samples_at_once + 2], here[samples_at_once + 2], below[samples_at_once + 2];
    load(from, smaller, first - 1, y / 2 - 1, samples_at_once + 2, above);
    load(from, smaller, first - 1, y / 2, samples_at_once + 2, here);
    load(from, smaller, first - 1, y / 2 + 1, samples_at_once + 2, below);
    for (int i = 0; i < samples_at_once + 2; ++i)
        down[i] = y % 2 ? between_rows(here[i], below[i]) : upon_rows(above[i], here[i], below[i]);
    for (int i = 0; i < samples_at_once; ++i) {
        to[2 * i] = upon_columns(down[i], down[i + 1], down[i + 2]);
        to[2 * i + 1] = between_columns(down[i + 1], down[i + 2]);
    }
}

// One level. Work items have two columns for each sample of the level below.
kernel void fuse(global const uint8_t* dark, DevicePlane dark_level, global const uint8_t* middle,
                 DevicePlane middle_level, global const uint8_t* bright, DevicePlane bright_level,
                 global const uint8_t* below_dark, global const uint8_t* below_middle,
                 global const uint8_t* below_bright, DevicePlane below, global const uint8_t* result_below,
                 constant int16_t* dark_weights, constant int16_t* middle_weights, int gain, float of_black,
                 global uint8_t* to, DevicePlane level) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    uint8_t a[columns_at_once], b[columns_at_once], c[columns_at_once], out[columns_at_once];
    int16_t below_a[columns_at_once], below_b[columns_at_once], below_c[columns_at_once],
        result[columns_at_once], of_dark[columns_at_once], of_middle[columns_at_once];
    load(dark, dark_level, 2 * first, y, columns_at_once, a);
    load(middle, middle_level, 2 * first, y, columns_at_once, b);
    load(bright, bright_level, 2 * first, y, columns_at_once, c);
    expand(below_dark, below, first, y, below_a);
    expand(below_middle, below, first, y, below_b);
    expand(below_bright, below, first, y, below_c);
    expand(result_below, below, first, y, result);
    for (int i = 0; i < columns_at_once; ++i) {
        of_dark[i] = dark_weights[a[i]];
        of_middle[i] = middle_weights[b[i]];
    }
    for (int i = 0; i < columns_at_once; ++i) {
        const FusedSample sample = {a[i], b[i], c[i], below_a[i], below_b[i], below_c[i], result[i]};
        out[i] = fused(sample, of_dark[i], of_middle[i], gain, of_black);
    }
    const int count = min(columns_at_once, level.width - 2 * first);
    for (int i = 0; i < count; ++i) to[place(level, 2 * first + i, y)] = out[i];
}
