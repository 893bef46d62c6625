#include "core/frame.h"

#include <new>

#include "core/error.h"
#include "core/memory.h"
#include "zel/image/copy_convert/operations.h"

ko_frame* ko_alloc_frame(int32_t width, int32_t height, int32_t format) {
    // Planar 4:2:0 is allocated at half the width, so that chroma rows start at multiples of 64 bytes, too.
    const struct {
        int columns, rows, sample_size;   // columns and rows in halves of the frame's
    } layouts[] = {{2, 3, 1}, {1, 6, 1}, {2, 6, 1}, {2, 2, 1}, {2, 2, 4}, {2, 2, 2},
                   {2, 2, 2}, {2, 6, 2}, {2, 3, 2}, {1, 6, 2}, {2, 6, 2}};
    if (format < 0 || format > ko_frame_format_planar16_b || width < 1 || height < 1) return nullptr;
    const auto& layout = layouts[format];
    const int64_t rows = (int64_t{height} * layout.rows + 1) / 2;
    if (rows > INT32_MAX) return nullptr;
    const PlaneMemory block =
        ko_qv_alloc_plane(width * int64_t{layout.columns} / 2, static_cast<int>(rows), layout.sample_size);
    if (!block.data) return nullptr;
    const int stride = block.stride * 2 / layout.columns;
    const int size = static_cast<int>(int64_t{stride} * layout.columns * layout.rows * height / 4);
    ko_frame* const frame = new (std::nothrow) ko_frame{block.data, size, width, height, format, stride, 0};
    if (!frame) ko_qv_free_plane(block.data);
    return frame;
}

void ko_free_frame(ko_frame* frame) {
    if (!frame) return;
    ko_qv_free_plane(frame->data);
    delete frame;
}

Nv12<uint8_t> nv12_view(const ko_frame& frame) {
    const int64_t luma_bytes = int64_t{frame.stride} * frame.height;
    require(frame.format == ko_frame_format_nv12, "Unsupported frame format, only NV12 acceptable");
    require(frame.data, "A frame has no data.");
    require(frame.width > 1 && frame.height > 1 && frame.stride >= frame.width,
            "The rows of a frame are empty or overlap.");
    const int chroma_width = frame.width / 2 * 2, chroma_height = frame.height / 2;
    const int64_t end = luma_bytes + int64_t{frame.stride} * (chroma_height - 1) + chroma_width;
    require(!frame.size || end <= frame.size, "A frame reaches beyond its memory.");
    uint8_t* const luma = static_cast<uint8_t*>(frame.data);
    return {{luma, frame.width, frame.height, frame.stride},
            {luma + luma_bytes, chroma_width, chroma_height, frame.stride}};
}

Nv12<const uint8_t> nv12_view(const ko_frame& frame, Nv12Image& converted) {
    if (frame.format != ko_frame_format_yuv422_packed) return nv12_view(frame);
    const int row = frame.width / 2 * 4;
    require(frame.data, "A frame has no data.");
    require(frame.width > 1 && frame.height > 1 && frame.stride >= row,
            "The rows of a frame are empty or overlap.");
    require(!frame.size || int64_t{frame.stride} * (frame.height - 1) + row <= frame.size,
            "A frame reaches beyond its memory.");
    converted = Nv12Image({frame.width / 2 * 2, frame.height / 2 * 2});
    check(zelImgYuv422ToYuv420_8u_c2p2(static_cast<const uint8_t*>(frame.data), frame.stride,
                                       converted.luma->data, converted.luma->stride, converted.chroma->data,
                                       converted.chroma->stride, converted.luma->size()));
    return converted;
}
