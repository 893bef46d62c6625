#include "core/look_up.clh"
#include "core/samples.clh"
#include "engines/merge/luma_fusion.clh"

CONSTANT_INT(columns_at_once, (2 * samples_at_once));   // of the larger one of two levels

// Half the size, rounded up
kernel void reduce(PLANE_ARGUMENTS(const uint8_t, larger), PLANE_ARGUMENTS(uint8_t, smaller)) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    uint8_t loaded[5][columns_at_once + 3], down[columns_at_once + 3], across[samples_at_once];
    for (int i = 0; i < 5; ++i)
        load_bytes(larger, larger_plane, 2 * first - 2, 2 * y + i - 2, columns_at_once + 3, loaded[i]);
    const uint8_t* const rows[] = {loaded[0], loaded[1], loaded[2], loaded[3], loaded[4]};
    reduce_down(rows, columns_at_once + 3, down);
    reduce_across(down, samples_at_once, across);
    store_bytes(across, samples_at_once, smaller, smaller_plane, first, y);
}

// `columns_at_once` samples of the next smaller level at this one's size, times 4. An empty plane stands for
// zeros.
static inline void expand(global const uint8_t* smaller, DevicePlane plane, int first, int y, int16_t* to) {
    if (!plane.width) {
        for (int i = 0; i < columns_at_once; ++i) to[i] = 0;
        return;
    }
    uint8_t loaded[3][samples_at_once + 2];
    int16_t down[samples_at_once + 2], pairs[samples_at_once + 1];
    for (int i = 0; i < 3; ++i)
        load_bytes(smaller, plane, first - 1, y / 2 + i - 1, samples_at_once + 2, loaded[i]);
    const uint8_t* const rows[] = {loaded[0], loaded[1], loaded[2]};
    expand_down(rows, y, samples_at_once + 2, down);
    expand_across(down, columns_at_once, pairs, to);
}

// Makes a level of the result from the same level of the exposures, and from the next smaller one of all
// four. A work item makes twice `samples_at_once` samples, since two of a row lie upon one of the smaller
// level.
kernel void fuse(PLANE_ARGUMENTS(const uint8_t, dark), PLANE_ARGUMENTS(const uint8_t, middle),
                 PLANE_ARGUMENTS(const uint8_t, bright), PLANE_ARGUMENTS(const uint8_t, smaller_dark),
                 PLANE_ARGUMENTS(const uint8_t, smaller_middle),
                 PLANE_ARGUMENTS(const uint8_t, smaller_bright),
                 PLANE_ARGUMENTS(const uint8_t, smaller_result), constant int16_t* dark_weights,
                 constant int16_t* middle_weights, LevelSettings settings, PLANE_ARGUMENTS(uint8_t, result)) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    uint8_t shown[3][columns_at_once], fused[columns_at_once];
    int16_t smaller[4][columns_at_once], weights[2][columns_at_once];
    load_bytes(dark, dark_plane, 2 * first, y, columns_at_once, shown[0]);
    load_bytes(middle, middle_plane, 2 * first, y, columns_at_once, shown[1]);
    load_bytes(bright, bright_plane, 2 * first, y, columns_at_once, shown[2]);
    expand(smaller_dark, smaller_dark_plane, first, y, smaller[0]);
    expand(smaller_middle, smaller_middle_plane, first, y, smaller[1]);
    expand(smaller_bright, smaller_bright_plane, first, y, smaller[2]);
    expand(smaller_result, smaller_result_plane, first, y, smaller[3]);
    look_up(dark_weights, shown[0], weights[0], columns_at_once);
    look_up(middle_weights, shown[1], weights[1], columns_at_once);
    const FusedRows rows = {shown[0],   shown[1],   shown[2],   smaller[0], smaller[1],
                            smaller[2], smaller[3], weights[0], weights[1]};
    fuse_samples(rows, settings, columns_at_once, fused);
    store_bytes(fused, columns_at_once, result, result_plane, 2 * first, y);
}
