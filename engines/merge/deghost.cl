#include "engines/merge/ghost_map.clh"

kernel void ghosts_found(NV12_ARGUMENTS(const uint8_t, reference), constant DeghostTables* tables,
                         NV12_ARGUMENTS(const uint8_t, frame), global uint8_t* luma_ghosts,
                         global uint8_t* chroma_ghosts, global uint8_t* comparable, DevicePlane map) {
    const MatchedReference matched = {NV12(reference), tables, single_precision};
    const ConstNv12 seen = NV12(frame);
    const GhostMaps ghosts = {luma_ghosts, chroma_ghosts, comparable, map};
    find_ghosts(matched, seen, ghosts, get_global_id(0) * samples_at_once, get_global_id(1));
}

// box_with_gain. A group sums up columns of 2 * radius + 1 samples, then the boxes that these make.
kernel void amplify(PLANE_ARGUMENTS(const uint8_t, from), int radius, int gain, int inverted,
                    PLANE_ARGUMENTS(uint8_t, to)) {
    enum { reach = (group_columns - group_boxes) / 2 };
    local uint16_t columns[group_columns + 2 * reach];   // The last ones are read, but make no box.
    const int own = get_local_id(0) * samples_at_once, step = get_local_size(0) * samples_at_once;
    const int first = get_group_id(0) * group_boxes, y = get_global_id(1);
    for (int x = own; x < group_columns; x += step) {
        uint8_t row[samples_at_once];
        uint16_t sums[samples_at_once] = {0};
        for (int below = -radius; below <= radius; ++below) {
            load_bytes(from, from_plane, first + x - reach, y + below, samples_at_once, row);
            for (int i = 0; i < samples_at_once; ++i) sums[i] += row[i];
        }
        for (int i = 0; i < samples_at_once; ++i) columns[x + i] = sums[i];
    }
    barrier(CLK_LOCAL_MEM_FENCE);

    const BoxArea area = box_area(radius);
    for (int x = own; x < group_boxes; x += step) {
        uint16_t box[samples_at_once] = {0};
        uint8_t results[samples_at_once];
        for (int j = reach - radius; j <= reach + radius; ++j)
            for (int i = 0; i < samples_at_once; ++i) box[i] += columns[x + i + j];
        for (int i = 0; i < samples_at_once; ++i) results[i] = amplified(box[i], area, gain, inverted);
        store_bytes(results, min((int)samples_at_once, (int)group_boxes), to, to_plane, first + x, y);
    }
}

kernel void ghosts_replaced(NV12_ARGUMENTS(const uint8_t, reference), constant DeghostTables* tables,
                            global uint8_t* luma_ghosts, global uint8_t* chroma_ghosts,
                            global uint8_t* comparable, DevicePlane map, global const int* seen_ends,
                            NV12_ARGUMENTS(uint8_t, frame)) {
    const MatchedReference matched = {NV12(reference), tables, single_precision};
    const GhostMaps ghosts = {luma_ghosts, chroma_ghosts, tables->use_exclusion_mask ? comparable : 0, map};
    const MutableNv12 repaired = NV12(frame);
    replace_ghosts(matched, ghosts, seen_ends, repaired, get_global_id(0) * samples_at_once,
                   get_global_id(1));
}
