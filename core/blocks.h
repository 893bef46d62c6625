// Pictures in the processor's memory, as functions take them that work on blocks
#pragma once
#include "core/blocks.clh"
#include "core/steps.h"

inline ConstNv12 const_nv12(Frame picture) {
    return {picture.luma.data, shape_of(picture.luma), picture.chroma.data, shape_of(picture.chroma)};
}
inline MutableNv12 mutable_nv12(Nv12<uint8_t> picture) {
    return {picture.luma.data, shape_of(picture.luma), picture.chroma.data, shape_of(picture.chroma)};
}

// How many blocks a row has, and how many rows of them there are
inline ZelSize size_in_blocks(Frame picture) {
    return {(picture.luma.width + 1) / 2, (picture.luma.height + 1) / 2};
}
