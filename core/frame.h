// The records that pictures come in. Every stage trusts the views made here.
#pragma once
#include "core/view.h"
#include "include/ko_qv.h"

// Refuse, with an Error, a record that doesn't hold what it claims to. Pictures with shared colour have sides
// of at least 2.
View<uint8_t> view_of(const ko_frame& frame);
View<uint8_t> view_of(const ko_qv_frame& frame);
Nv12<uint8_t> nv12_view(const ko_frame& frame);   // refuses other formats, too

// A frame with uninitialised pixels, or null.
ko_frame* ko_alloc_frame(int32_t width, int32_t height, int32_t format);
void ko_free_frame(ko_frame* frame);
ko_qv_frame* ko_qv_alloc_qv_frame(int32_t width, int32_t height, int32_t format);
void ko_qv_free_qv_frame(ko_qv_frame* frame);

// What a ko_frame is made of: planes that follow each other in one block
struct PixelFormat {
    Layout layout;
    int sample_size;   // in bytes
};
struct PixelBlock {
    void* data;   // null if there is no such block
    int width, height, stride;
    int size;   // in bytes; 0 if not stated
};
View<uint8_t> view_of(const PixelBlock& block, PixelFormat format);
PixelBlock alloc_block(PixelFormat format, int width, int height, int stride = 0);   // 0 chooses one
