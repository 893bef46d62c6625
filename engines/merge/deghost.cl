#include "engines/merge/ghost_map.clh"

kernel void ghosts_found(NV12_ARGUMENTS(const uint8_t, reference), constant DeghostTables* tables,
                         NV12_ARGUMENTS(const uint8_t, frame), global uint8_t* luma_ghosts,
                         global uint8_t* chroma_ghosts, global uint8_t* comparable, DevicePlane map) {
    const MatchedReference matched = {NV12(reference), tables, single_precision};
    const ConstNv12 seen = NV12(frame);
    const GhostMaps ghosts = {luma_ghosts, chroma_ghosts, comparable, map};
    find_ghosts(matched, seen, ghosts, get_global_id(0) * samples_at_once, get_global_id(1));
}

// ko_qv_box_with_gain. A group sums up columns of 2 * radius + 1 samples, then each item those around its
// own.
kernel void amplify(global const uint8_t* from, DevicePlane map, int radius, int gain, int inverted,
                    global uint8_t* to, DevicePlane same_map) {
    enum { reach = 4, most_in_group = 64 };      // the largest radius; samples of a row, on every device
    local uint16_t columns[2 * most_in_group];   // with room for what items load beyond the last one
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    const int in_group = get_local_size(0) * samples_at_once, own = get_local_id(0) * samples_at_once;
    for (int i = own; i < in_group + 2 * reach; i += in_group) {
        uint8_t row[samples_at_once];
        uint16_t sums[samples_at_once] = {0};
        for (int below = -radius; below <= radius; ++below) {
            load_bytes(from, map, first - own - reach + i, y + below, samples_at_once, row);
            for (int k = 0; k < samples_at_once; ++k) sums[k] += row[k];
        }
        for (int k = 0; k < samples_at_once; ++k) columns[i + k] = sums[k];
    }
    barrier(CLK_LOCAL_MEM_FENCE);

    const BoxArea area = box_area(radius);
    uint16_t sums[samples_at_once] = {0};
    uint8_t results[samples_at_once];
    for (int j = reach - radius; j <= reach + radius; ++j)
        for (int i = 0; i < samples_at_once; ++i) sums[i] += columns[own + i + j];
    for (int i = 0; i < samples_at_once; ++i) results[i] = amplified(sums[i], area, gain, inverted);
    store_bytes(results, samples_at_once, to, map, first, y);
}

kernel void ghosts_replaced(NV12_ARGUMENTS(const uint8_t, reference), constant DeghostTables* tables,
                            global uint8_t* luma_ghosts, global uint8_t* chroma_ghosts,
                            global uint8_t* comparable, DevicePlane map, int use_mask, global const int* seen,
                            NV12_ARGUMENTS(uint8_t, frame)) {
    const MatchedReference matched = {NV12(reference), tables, single_precision};
    const GhostMaps ghosts = {luma_ghosts, chroma_ghosts, use_mask ? comparable : 0, map};
    const MutableNv12 repaired = NV12(frame);
    replace_ghosts(matched, ghosts, seen, repaired, get_global_id(0) * samples_at_once, get_global_id(1));
}
