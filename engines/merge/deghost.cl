#include "engines/merge/ghost_map.clh"

kernel void ghosts_found(NV12_ARGUMENTS(const uint8_t, reference), constant DeghostTables* tables,
                         NV12_ARGUMENTS(const uint8_t, frame), global uint8_t* luma_ghosts,
                         global uint8_t* chroma_ghosts, global uint8_t* comparable, DevicePlane map) {
    const MatchedReference matched = {NV12(reference), tables, single_precision};
    const ConstNv12 seen = NV12(frame);
    const GhostMaps ghosts = {luma_ghosts, chroma_ghosts, map};
    find_ghosts(matched, seen, ghosts, comparable, get_global_id(0) * samples_at_once, get_global_id(1));
}

// ko_qv_box_with_gain takes two passes here: columns of 2 * radius + 1 samples are summed up, then amplified
// together with those beside them.
kernel void add_columns(global const uint8_t* from, DevicePlane map, int radius, global uint16_t* to,
                        DevicePlane columns) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    uint16_t sums[samples_at_once] = {0};
    const int count = min(samples_at_once, map.width - first);
    for (int below = -radius; below <= radius; ++below) {
        global const uint8_t* const row = from + place(map, first, clamp(y + below, 0, map.height - 1));
        for (int i = 0; i < count; ++i) sums[i] += row[i];
    }
    store(sums, samples_at_once, to, columns, first, y);
}

kernel void amplify(global const uint16_t* from, DevicePlane columns, int radius, int gain, int inverted,
                    global uint8_t* to, DevicePlane map) {
    enum { reach = 4 };   // of the largest radius
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    uint16_t near[samples_at_once + 2 * reach], sums[samples_at_once] = {0};
    load(from, columns, 1, first - reach, y, samples_at_once + 2 * reach, near);
    for (int j = 0; j <= 2 * reach; ++j)
        if (abs(j - reach) <= radius)
            for (int i = 0; i < samples_at_once; ++i) sums[i] += near[i + j];
    const BoxArea area = box_area(radius);
    const int count = min(samples_at_once, map.width - first);
    for (int i = 0; i < count; ++i) to[place(map, first + i, y)] = amplified(sums[i], area, gain, inverted);
}

kernel void ghosts_limited(global uint8_t* ghosts, global const uint8_t* comparable, DevicePlane map,
                           int use_mask, global const int* seen) {
    limit_ghosts(ghosts, use_mask ? comparable : 0, map, seen, get_global_id(0) * samples_at_once,
                 get_global_id(1));
}

kernel void ghosts_replaced(NV12_ARGUMENTS(const uint8_t, reference), constant DeghostTables* tables,
                            global uint8_t* luma_ghosts, global uint8_t* chroma_ghosts, DevicePlane map,
                            NV12_ARGUMENTS(uint8_t, frame)) {
    const MatchedReference matched = {NV12(reference), tables, single_precision};
    const GhostMaps ghosts = {luma_ghosts, chroma_ghosts, map};
    const MutableNv12 repaired = NV12(frame);
    replace_ghosts(matched, ghosts, repaired, get_global_id(0) * samples_at_once, get_global_id(1));
}
