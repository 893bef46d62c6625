#include "core/opencl/frame.clh"
#include "core/samples.clh"
#include "engines/merge/ghost_map.clh"

// The reference in the frame's brightness
static inline void load_matched(global const uint8_t* luma, DevicePlane luma_plane,
                                global const uint8_t* chroma, DevicePlane chroma_plane,
                                constant DeghostTables* tables, int first, int row,
                                uint8_t (*matched)[4][samples_at_once]) {
    load_rgb(luma, luma_plane, chroma, chroma_plane, first, row, matched);
    uint8_t white_share[4][samples_at_once];
    const int has_white = find_white(matched, tables->white_start, white_share);
    for (int c = 0; c < 3; ++c)
        for (int pixel = 0; pixel < 4; ++pixel)
            for (int i = 0; i < samples_at_once; ++i)
                matched[c][pixel][i] = tables->match[c][matched[c][pixel][i]];
    const uint8_t white[] = {tables->white[0], tables->white[1], tables->white[2]};
    if (has_white) blend_with_white(white, white_share, matched);
}

// Maps have a sample for each block.
kernel void find_ghosts(global const uint8_t* reference_luma, DevicePlane reference_luma_plane,
                        global const uint8_t* reference_chroma, DevicePlane reference_chroma_plane,
                        global const uint8_t* luma, DevicePlane luma_plane, global const uint8_t* chroma,
                        DevicePlane chroma_plane, constant DeghostTables* tables, global uint8_t* luma_ghosts,
                        global uint8_t* chroma_ghosts, global uint8_t* comparable, DevicePlane map) {
    const int first = get_global_id(0) * samples_at_once, row = get_global_id(1);
    uint8_t matched[3][4][samples_at_once], seen[3][4][samples_at_once];
    load_matched(reference_luma, reference_luma_plane, reference_chroma, reference_chroma_plane, tables,
                 first, row, matched);
    load_rgb(luma, luma_plane, chroma, chroma_plane, first, row, seen);

    const GhostRange ranges[] = {tables->ranges[0], tables->ranges[1], tables->ranges[2]};
    int16_t differences[3][samples_at_once];
    uint8_t can_tell[samples_at_once], of_luma[samples_at_once], of_chroma[samples_at_once];
    find_differences(seen, matched, ranges, tables->joint_exclusion, differences, can_tell);
    split_differences(differences, of_luma, of_chroma);
    const int count = min(samples_at_once, map.width - first);
    for (int i = 0; i < count; ++i) {
        const int at = place(map, first + i, row);
        luma_ghosts[at] = tables->luma_ramp[of_luma[i]];
        chroma_ghosts[at] = tables->chroma_ramp[of_chroma[i]];
        comparable[at] = can_tell[i];
    }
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

// Pixels that can't be compared are no ghosts; what the frame doesn't show comes from the reference.
kernel void limit_ghosts(global uint8_t* ghosts, global const uint8_t* comparable, DevicePlane map,
                         int use_mask, global const int* seen) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    const int count = min(samples_at_once, map.width - first);
    for (int i = 0; i < count; ++i) {
        const int at = place(map, first + i, y),
                  is_seen = first + i >= seen[2 * y] && first + i <= seen[2 * y + 1];
        const int ghost = use_mask ? rounded(ghosts[at] * comparable[at], 8) : ghosts[at];
        ghosts[at] = is_seen ? ghost : 255;
    }
}

kernel void replace_ghosts(global const uint8_t* reference_luma, DevicePlane reference_luma_plane,
                           global const uint8_t* reference_chroma, DevicePlane reference_chroma_plane,
                           constant DeghostTables* tables, global const uint8_t* luma_ghosts,
                           global const uint8_t* chroma_ghosts, DevicePlane map, global uint8_t* luma,
                           DevicePlane luma_plane, global uint8_t* chroma, DevicePlane chroma_plane) {
    const int first = get_global_id(0) * samples_at_once, row = get_global_id(1);
    uint8_t here[samples_at_once + 1], next[samples_at_once + 1], colours[samples_at_once], any = 0;
    for (int i = 0; i < samples_at_once + 1; ++i) {
        const int x = min(first + i, map.width - 1);
        here[i] = luma_ghosts[place(map, x, row)];
        next[i] = luma_ghosts[place(map, x, min(row + 1, map.height - 1))];
        any |= here[i] | next[i];
    }
    for (int i = 0; i < samples_at_once; ++i) {
        colours[i] = chroma_ghosts[place(map, min(first + i, map.width - 1), row)];
        any |= colours[i];
    }
    if (!any || first >= map.width) return;

    uint8_t rgb[3][4][samples_at_once];
    YuvBlocks matched, blocks;
    load_matched(reference_luma, reference_luma_plane, reference_chroma, reference_chroma_plane, tables,
                 first, row, rgb);
    to_yuv(rgb, &matched);
    load_blocks(luma, luma_plane, chroma, chroma_plane, first, row, &blocks);
    for (int i = 0; i < samples_at_once; ++i) {
        // Each pixel has the mean of the four blocks around its lower right corner.
        const int right = here[i] + here[i + 1], below = here[i] + next[i];
        const uint8_t weights[] = {here[i], rounded(2 * right, 2), rounded(2 * below, 2),
                                   rounded(right + next[i] + next[i + 1], 2)};
        for (int pixel = 0; pixel < 4; ++pixel)
            blocks.y[pixel][i] = blended(matched.y[pixel][i], blocks.y[pixel][i], weights[pixel], 8);
        blocks.u[i] = blended(matched.u[i], blocks.u[i], colours[i], 8);
        blocks.v[i] = blended(matched.v[i], blocks.v[i], colours[i], 8);
    }
    store_blocks(&blocks, luma, luma_plane, chroma, chroma_plane, first, row);
}
