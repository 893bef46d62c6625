// The host's frame record. Every stage trusts the views made here.
#pragma once
#include "core/image.h"
#include "include/ko_qv.h"

// A frame with uninitialised pixels, or null.
ko_frame* ko_alloc_frame(int32_t width, int32_t height, int32_t format);
void ko_free_frame(ko_frame* frame);

// Refuses, with an Error, a frame of another format or one that doesn't hold what it claims to.
Nv12<uint8_t> nv12_view(const ko_frame& frame);
// Also takes packed 4:2:2, and shows the copy that it makes then.
Nv12<const uint8_t> nv12_view(const ko_frame& frame, Nv12Image& converted);
