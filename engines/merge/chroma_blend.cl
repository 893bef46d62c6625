#include "core/opencl/frame.clh"
#include "engines/merge/chroma_blend.clh"

// By the brightest channel. `least` and `any` have the bits that all or any weights have.
static inline void find_weights(const uint8_t (*rgb)[4][samples_at_once], constant uint8_t* table,
                                uint8_t (*weights)[samples_at_once], uint8_t* least, uint8_t* any) {
    *least = 255, *any = 0;
    for (int pixel = 0; pixel < 4; ++pixel)
        for (int i = 0; i < samples_at_once; ++i) {
            weights[pixel][i] = table[max(rgb[0][pixel][i], max(rgb[1][pixel][i], rgb[2][pixel][i]))];
            *least &= weights[pixel][i], *any |= weights[pixel][i];
        }
}

static inline void set_luminance(const uint8_t (*rgb)[4][samples_at_once],
                                 const uint16_t (*targets)[samples_at_once], constant uint16_t* linear,
                                 uint16_t (*colour)[4][samples_at_once]) {
    for (int c = 0; c < 3; ++c)
        for (int pixel = 0; pixel < 4; ++pixel)
            for (int i = 0; i < samples_at_once; ++i) colour[c][pixel][i] = linear[rgb[c][pixel][i]];
    for (int pixel = 0; pixel < 4; ++pixel) scale_to_luminance(targets[pixel], pixel, colour);
}

kernel void blend_chroma(global const uint8_t* dark_luma, DevicePlane dark_luma_plane,
                         global const uint8_t* dark_chroma, DevicePlane dark_chroma_plane,
                         global const uint8_t* middle_luma, DevicePlane middle_luma_plane,
                         global const uint8_t* middle_chroma, DevicePlane middle_chroma_plane,
                         global const uint8_t* bright_luma, DevicePlane bright_luma_plane,
                         global const uint8_t* bright_chroma, DevicePlane bright_chroma_plane,
                         constant uint8_t* middle_weights, constant uint8_t* bright_weights,
                         constant uint16_t* linear, constant uint8_t* codes, global uint8_t* luma,
                         DevicePlane luma_plane, global uint8_t* chroma, DevicePlane chroma_plane) {
    const int first = get_global_id(0) * samples_at_once, row = get_global_id(1);
    if (2 * first >= luma_plane.width) return;
    uint8_t rgb[3][3][4][samples_at_once], weights[3][4][samples_at_once], least[3], any[3];
    load_rgb(dark_luma, dark_luma_plane, dark_chroma, dark_chroma_plane, first, row, rgb[0]);
    load_rgb(middle_luma, middle_luma_plane, middle_chroma, middle_chroma_plane, first, row, rgb[1]);
    load_rgb(bright_luma, bright_luma_plane, bright_chroma, bright_chroma_plane, first, row, rgb[2]);
    find_weights(rgb[1], middle_weights, weights[1], &least[1], &any[1]);
    find_weights(rgb[2], bright_weights, weights[2], &least[2], &any[2]);
    const int covering = least[2] == 255 ? 2 : least[1] == 255 ? 1 : 0;   // hides the exposures before it

    YuvBlocks blocks;   // of which luma counts
    load_blocks(luma, luma_plane, dark_chroma, dark_chroma_plane, first, row, &blocks);
    uint16_t targets[4][samples_at_once], sum[3][4][samples_at_once], next[3][4][samples_at_once];
    for (int pixel = 0; pixel < 4; ++pixel)
        for (int i = 0; i < samples_at_once; ++i) targets[pixel][i] = linear[blocks.y[pixel][i]];
    set_luminance(rgb[covering], targets, linear, sum);
    for (int k = covering + 1; k < 3; ++k)
        if (any[k]) {
            set_luminance(rgb[k], targets, linear, next);
            blend_colours(next, weights[k], sum);
        }
    for (int c = 0; c < 3; ++c)
        for (int pixel = 0; pixel < 4; ++pixel)
            for (int i = 0; i < samples_at_once; ++i)
                rgb[0][c][pixel][i] = codes[min((int)sum[c][pixel][i], 1023)];
    to_yuv(rgb[0], &blocks);
    store_blocks(&blocks, luma, luma_plane, chroma, chroma_plane, first, row);
}
