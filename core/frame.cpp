#include "core/frame.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <new>

#include "core/error.h"
#include "core/memory.h"

namespace {
constexpr PixelFormat ko_frame_formats[] = {
    {Layout::nv12, 1}, {Layout::yuv420, 1}, {Layout::yuv444, 1}, {Layout::grey, 1},
    {Layout::rgba, 1}, {Layout::yuv422, 1}, {Layout::grey, 2},   {Layout::yuv444, 2},
    {Layout::nv12, 2}, {Layout::yuv420, 2}, {Layout::yuv444, 2},
};
constexpr PixelFormat qv_frame_formats[] = {
    {Layout::grey, 1}, {Layout::grey, 2}, {Layout::grey, 2}, {Layout::yuv444, 1}, {Layout::yuv420, 1},
    {Layout::nv12, 1}, {Layout::nv12, 1}, {Layout::rgb, 1},  {Layout::rgb24, 1},  {Layout::bgra, 1},
};

template <size_t count> const PixelFormat* find(const PixelFormat (&formats)[count], int format) {
    return format >= 0 && format < int{count} ? &formats[format] : nullptr;
}
template <size_t count> const PixelFormat& known(const PixelFormat (&formats)[count], int format) {
    require(find(formats, format), "Unsupported frame format!");
    return formats[format];
}

struct PlaceInMemory {
    void* block;
    int64_t offset;
    int stride;
};
View<uint8_t> checked_view(PixelFormat format, ZelSize size, const PlaceInMemory (&places)[3],
                           int64_t block_size) {
    const int least = has_shared_colour(format.layout) ? 2 : 1;
    require(std::min(size.width, size.height) >= least, "A frame has no pixels.");
    View<uint8_t> view{format.layout, format.sample_size, size, {}};
    for (int i = 0; i < 3; ++i) {
        const auto [row_bytes, rows] = plane_shape(format.layout, format.sample_size, size, i);
        if (!row_bytes) break;
        const auto& [block, offset, stride] = places[i];
        require(block, "A frame has no data.");
        require(row_bytes <= stride, "The rows of a frame overlap.");
        require(offset + int64_t{stride} * (rows - 1) + row_bytes <= block_size,
                "A frame reaches beyond its memory.");
        view.planes[i] = {zel::byte_offset(static_cast<uint8_t*>(block), offset), static_cast<int>(row_bytes),
                          rows, stride};
    }
    return view;
}

int bytes_of_pixel(PixelFormat format) {
    return static_cast<int>(plane_shape(format.layout, format.sample_size, {1, 1}, 0).row_bytes);
}
// The height of all planes together, where the first one's is 2
int height_in_halves(Layout layout) {
    return layout == Layout::nv12 || layout == Layout::yuv420  ? 3
           : layout == Layout::yuv444 || layout == Layout::rgb ? 6
                                                               : 2;
}
}

View<uint8_t> view_of(const PixelBlock& block, PixelFormat format) {
    const bool planar = format.layout == Layout::yuv420;
    const auto& [data, width, height, stride, size] = block;
    const int64_t luma = int64_t{stride} * height;
    require(std::abs(luma) <= INT32_MAX, "A frame reaches beyond its memory.");
    const int chroma_stride = planar ? stride / 2 : stride;
    return checked_view(format, {width, height},
                        {{data, 0, stride},
                         {data, luma, chroma_stride},
                         {data, planar ? 5 * luma / 4 : 2 * luma, chroma_stride}},
                        size ? size : INT32_MAX);
}
PixelBlock alloc_block(PixelFormat format, int width, int height, int stride) {
    // Planar 4:2:0 is allocated at half the width, so that chroma rows start at multiples of 64 bytes, too.
    // An odd last column needs its room.
    const int columns = format.layout == Layout::yuv420 ? 2 : 1, halves = height_in_halves(format.layout);
    const int64_t rows = (int64_t{height} * halves * columns + 1) / 2;
    if (width < columns || height < 1 || rows > INT32_MAX) return {};
    const int64_t length = (int64_t{stride ? stride : width} + columns - 1) / columns;
    const PlaneMemory memory = ko_qv_alloc_plane(static_cast<int>(length), static_cast<int>(rows),
                                                 stride ? 1 : bytes_of_pixel(format));
    if (!memory.data) return {};
    if (!stride) stride = memory.stride * columns;
    return {memory.data, width, height, stride, static_cast<int>(int64_t{stride} * height * halves / 2)};
}

View<uint8_t> view_of(const ko_frame& frame) {
    return view_of({frame.data, frame.width, frame.height, frame.stride, frame.size},
                   known(ko_frame_formats, frame.format));
}
View<uint8_t> view_of(const ko_qv_frame& f) {
    return checked_view(known(qv_frame_formats, f.format), {f.width, f.height},
                        {{f.planes[0], 0, f.stride}, {f.planes[1], 0, f.stride}, {f.planes[2], 0, f.stride}},
                        INT32_MAX);
}
Nv12<uint8_t> nv12_view(const ko_frame& frame) {
    require(frame.format == ko_frame_format_nv12, "Unsupported frame format, only NV12 acceptable");
    const View<uint8_t> view = view_of(frame);
    return {view.planes[0], view.planes[1]};
}

ko_frame* ko_alloc_frame(int32_t width, int32_t height, int32_t format) {
    const PixelFormat* const known_format = find(ko_frame_formats, format);
    const PixelBlock block = known_format ? alloc_block(*known_format, width, height) : PixelBlock{};
    if (!block.data) return nullptr;
    ko_frame* const frame =
        new (std::nothrow) ko_frame{block.data, block.size, width, height, format, block.stride, 0};
    if (!frame) ko_qv_free_plane(block.data);
    return frame;
}
void ko_free_frame(ko_frame* frame) {
    if (!frame) return;
    ko_qv_free_plane(frame->data);
    delete frame;
}

ko_qv_frame* ko_qv_alloc_qv_frame(int32_t width, int32_t height, int32_t format) {
    const PixelFormat* const f = find(qv_frame_formats, format);
    if (!f) return nullptr;
    std::unique_ptr<ko_qv_frame, void (*)(ko_qv_frame*)> frame(
        new (std::nothrow) ko_qv_frame{width, height, 0, format, 0, {}}, ko_qv_free_qv_frame);
    int64_t size = 0;
    for (int i = 0; frame && plane_shape(f->layout, 1, {2, 2}, i).row_bytes; ++i) {
        const int rows = plane_shape(f->layout, 1, {width, height}, i).rows;
        const PlaneMemory plane = ko_qv_alloc_plane(width, rows, bytes_of_pixel(*f));
        if (!plane.data) return nullptr;
        frame->planes[i] = plane.data;
        frame->stride = plane.stride;
        // Chroma rows of planar 4:2:0 are a whole stride apart here.
        const int halves = f->layout == Layout::yuv420 ? 4 : height_in_halves(f->layout);
        size = int64_t{plane.stride} * height * halves / 2;
        if (size > INT32_MAX) return nullptr;
    }
    if (frame) frame->size = static_cast<int32_t>(size);
    return frame.release();
}
void ko_qv_free_qv_frame(ko_qv_frame* frame) {
    if (!frame) return;
    for (void* plane : frame->planes) ko_qv_free_plane(plane);
    delete frame;
}
