#include "core/blocks.h"

#include <algorithm>

#include "core/numbers.h"

VECTOR_CODE YuvBlocks load_blocks(Nv12<const uint8_t> picture, int first, int row) {
    YuvBlocks blocks;
    const Plane<const uint8_t>&luma = picture.luma, &chroma = picture.chroma;
    const uint8_t* const rows[] = {luma.row(2 * row), luma.row(std::min(2 * row + 1, luma.height - 1))};
    const uint8_t* const colours = chroma.row(std::min(row, chroma.height - 1));
    const int whole = std::min(blocks_at_once, chroma.width / 2 - first);
    for (int i = 0; i < whole; ++i) {
        blocks.y[0][i] = rows[0][2 * (first + i)];
        blocks.y[1][i] = rows[0][2 * (first + i) + 1];
        blocks.y[2][i] = rows[1][2 * (first + i)];
        blocks.y[3][i] = rows[1][2 * (first + i) + 1];
        blocks.u[i] = colours[2 * (first + i)];
        blocks.v[i] = colours[2 * (first + i) + 1];
    }
    for (int i = std::max(whole, 0); i < blocks_at_once; ++i) {
        const int left = std::min(2 * (first + i), (luma.width - 1) / 2 * 2),
                  right = std::min(left + 1, luma.width - 1), colour = std::min(left, chroma.width - 2);
        blocks.y[0][i] = rows[0][left];
        blocks.y[1][i] = rows[0][right];
        blocks.y[2][i] = rows[1][left];
        blocks.y[3][i] = rows[1][right];
        blocks.u[i] = colours[colour];
        blocks.v[i] = colours[colour + 1];
    }
    return blocks;
}

VECTOR_CODE void store_blocks(const YuvBlocks& blocks, Nv12<uint8_t> picture, int first, int row) {
    for (int below = 0; below < 2 && 2 * row + below < picture.luma.height; ++below) {
        uint8_t* const luma = picture.luma.row(2 * row + below) + 2 * first;
        const int width = picture.luma.width - 2 * first, whole = std::min(blocks_at_once, width / 2);
        for (int i = 0; i < whole; ++i) {
            luma[2 * i] = blocks.y[2 * below][i];
            luma[2 * i + 1] = blocks.y[2 * below + 1][i];
        }
        if (whole < blocks_at_once && width % 2) luma[width - 1] = blocks.y[2 * below][whole];
    }
    if (row >= picture.chroma.height) return;
    uint8_t* const colours = picture.chroma.row(row) + 2 * first;
    const int whole = std::min(blocks_at_once, picture.chroma.width / 2 - first);
    for (int i = 0; i < whole; ++i) {
        colours[2 * i] = blocks.u[i];
        colours[2 * i + 1] = blocks.v[i];
    }
}

VECTOR_CODE void to_rgb(const YuvBlocks& from, Arithmetic arithmetic, RgbBlocks<uint8_t>& to) {
    int16_t added[3][blocks_at_once];
    if (arithmetic == Arithmetic::whole_numbers)
        for (int i = 0; i < blocks_at_once; ++i) {
            const int u = from.u[i] - 128, v = from.v[i] - 128;
            added[0][i] = rounded<11>(2871 * v);
            added[1][i] = rounded<11>(-705 * u - 1463 * v);
            added[2][i] = rounded<11>(3629 * u);
        }
    else
        chroma_to_rgb(&from, added);
    add_to_luma(&from, added, to.c);
}

VECTOR_CODE void to_yuv(const RgbBlocks<uint8_t>& from, Arithmetic arithmetic, YuvBlocks& to) {
    int16_t u[4][blocks_at_once], v[4][blocks_at_once];
    for (int pixel = 0; pixel < 4; ++pixel)
        if (arithmetic == Arithmetic::whole_numbers)
            for (int i = 0; i < blocks_at_once; ++i) {
                const int r = from.c[0][pixel][i], g = from.c[1][pixel][i], b = from.c[2][pixel][i];
                to.y[pixel][i] = rounded<12>(1225 * r + 2404 * g + 467 * b);
                u[pixel][i] = rounded<12>(-691 * r - 1357 * g + 2048 * b);
                v[pixel][i] = rounded<12>(2048 * r - 1715 * g - 333 * b);
            }
        else
            pixels_to_yuv(from.c, pixel, to.y[pixel], u[pixel], v[pixel]);
    share_chroma(u, v, &to);
}
