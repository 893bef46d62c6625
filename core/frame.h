// The host's frame record.
#pragma once
#include "include/ko_qv.h"

// A frame with uninitialised pixels, or null.
ko_frame* ko_alloc_frame(int32_t width, int32_t height, int32_t format);
void ko_free_frame(ko_frame* frame);
