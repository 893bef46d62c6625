// Pixels of NV12 pictures as colours, in blocks of 2x2 that share their chroma. The arrays have a fixed
// length, and the compiler makes vector code of every loop over them.
#pragma once
#include "core/blocks.clh"
#include "core/vector_code.h"
#include "core/view.h"

inline constexpr int blocks_at_once = samples_at_once;

template <class Sample> struct RgbBlocks {
    Sample c[3][4][blocks_at_once];   // red, green, blue; pixels as above
};

// Blocks from `first` on, of rows 2 * row and 2 * row + 1. An odd last column or row counts twice and has its
// neighbour's chroma; where the picture ends, the last block repeats.
YuvBlocks load_blocks(Nv12<const uint8_t> picture, int first, int row);
// Writes what lies inside the picture.
void store_blocks(const YuvBlocks& blocks, Nv12<uint8_t> picture, int first, int row);

// Pictures are computed in single precision, or as the camera's image-processing unit does it.
enum class Arithmetic { single_precision, whole_numbers };

void to_rgb(const YuvBlocks& from, Arithmetic arithmetic, RgbBlocks<uint8_t>& to);
void to_yuv(const RgbBlocks<uint8_t>& from, Arithmetic arithmetic, YuvBlocks& to);

// Looks up the pixels of one channel.
template <class Table, class Code, class Value>
void look_up(const Table& table, const Code (&codes)[4][blocks_at_once], Value (&values)[4][blocks_at_once]) {
    look_up(table, codes[0], values[0], 4 * blocks_at_once);
}

// Blocks in a row, and rows of them
inline int blocks_across(Nv12<const uint8_t> picture) { return (picture.luma.width + 1) / 2; }
inline int blocks_down(Nv12<const uint8_t> picture) { return (picture.luma.height + 1) / 2; }
