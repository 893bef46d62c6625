#include "spare/frame.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <new>

#include "core/convert.h"
#include "core/error.h"
#include "core/log.h"
#include "core/memory.h"
#include "core/numbers.h"
#include "core/scale.h"

static constexpr char tag[] = "KO_QV_FRAME";

ko_frame* ko_alloc_frame_ext(const ko_qv_context* context, int32_t width, int32_t height, int32_t format) {
    if (!context) return LOG_ERROR(tag, "QV context not set"), nullptr;
    const int halves = format == ko_frame_format_nv12     ? 3
                       : format == ko_frame_format_yuv420 ? 4
                       : format == ko_frame_format_y8     ? 2
                                                          : 0;
    const int64_t stride = round_up(int64_t{width}, 64), rows = (int64_t{height} * halves + 1) / 2;
    if (!halves || width < 1 || height < 1 || stride > INT32_MAX / rows) return nullptr;
    const int32_t size = static_cast<int32_t>(stride * rows);
    void* const block = ko_qv_mem_alloc(context, size);
    ko_frame* const frame =
        block ? new (std::nothrow)
                    ko_frame{block, size, width, height, format, static_cast<int32_t>(stride), 0}
              : nullptr;
    if (!frame) LOG_ERROR(tag, "Out of memory!");
    if (!frame && block) ko_qv_mem_free(context, block, size);
    return frame;
}
void ko_free_frame_ext(const ko_qv_context* context, ko_frame* frame) {
    if (!context) return LOG_ERROR(tag, "QV context not set");
    if (!frame) return LOG_ERROR(tag, "QV frame pointer is NULL");
    ko_qv_mem_free(context, frame->data, frame->size);
    delete frame;
}

namespace {
std::optional<ko_frame> described(void* data, int32_t available, ZelSize size, int64_t stride, int format,
                                  int halves) {
    if (size.width < 1 || size.height < 1 || stride < 1 || stride > INT32_MAX / size.height) return {};
    const int64_t bytes = stride * size.height * halves / 2;
    if (bytes > (data ? available : INT32_MAX)) return {};
    return ko_frame{data,   static_cast<int32_t>(bytes),  size.width, size.height,
                    format, static_cast<int32_t>(stride), 0};
}

bool can_be_described(int format) {
    return format == ko_frame_format_nv12 || format == ko_frame_format_yuv420 ||
           format == ko_frame_format_y8 || format == ko_frame_format_raw16;
}
int64_t row_bytes(int width, int format) {
    return int64_t{width} * (format == ko_frame_format_raw16 ? 2 : 1);
}
// The height of all planes together, where the first one's is 2
int height_in_halves(int format) {
    return format == ko_frame_format_nv12 || format == ko_frame_format_yuv420 ? 3 : 2;
}
}

std::optional<ko_frame> ko_frame_init_header(const ko_frame& base, int32_t width, int32_t height,
                                             int32_t format) {
    if (!can_be_described(format)) return {};
    return described(base.data, base.size, {width, height}, round_up(row_bytes(width, format), 32), format,
                     format == ko_frame_format_yuv420 ? 4 : height_in_halves(format));
}
std::optional<ko_frame> ko_frame_alloc_container(int32_t width, int32_t height, int32_t stride, void* data,
                                                 int32_t size, int32_t format) {
    if (!can_be_described(format)) return LOG_ERROR(tag, "Invalid input args."), std::nullopt;
    const int64_t own_stride = round_up(row_bytes(width, format), format == ko_frame_format_yuv420 ? 64 : 32);
    return described(data, size, {width, height}, stride ? stride : own_stride, format,
                     height_in_halves(format));
}

namespace {
// By ko_qv_host_buffer_format
constexpr PixelFormat host_buffer_formats[] = {
    {Layout::nv12, 1}, {Layout::yuv420, 1}, {Layout::yuv444, 1}, {Layout::grey, 1},   {Layout::grey, 2},
    {Layout::rgba, 1}, {Layout::yuv422, 1}, {Layout::nv12, 2},   {Layout::yuv420, 2}, {Layout::yuv444, 2},
    {Layout::grey, 2}, {Layout::yuv444, 2}, {Layout::grey, 4},   {Layout::grey, 4},   {Layout::grey, 8},
};
// The ko_qv_host_buffer_format of each ko_frame_format
constexpr int host_buffer_format_of_frame[] = {0, 1, 2, 3, 5, 6, 10, 11, 7, 8, 9};

const PixelFormat* find(int host_buffer_format) {
    const bool is_known = host_buffer_format >= 0 && host_buffer_format < int{std::size(host_buffer_formats)};
    return is_known ? &host_buffer_formats[host_buffer_format] : nullptr;
}
}

View<uint8_t> view_of(const ko_qv_host_buffer& b) {
    const PixelFormat* const format = find(b.format);
    require(format, "Unsupported frame format!");
    return view_of({b.data, b.width, b.height, b.stride, b.size}, *format);
}

ko_qv_host_buffer* ko_qv_alloc_host_buffer(int32_t width, int32_t height, int32_t stride, int32_t format) {
    constexpr char logger[] = "KO_QV_LOGGER";
    const PixelFormat* const f = find(format);
    if (f && stride && stride < plane_shape(f->layout, f->sample_size, {width, 1}, 0).row_bytes)
        return LOG_ERROR(logger, "Desired buffer width is larger than predefined buffer stride"), nullptr;
    const PixelBlock block = f ? alloc_block(*f, width, height, stride) : PixelBlock{};
    ko_qv_host_buffer* const buffer =
        block.data ? new (std::nothrow)
                         ko_qv_host_buffer{block.data, width, height, block.size, block.stride, format}
                   : nullptr;
    if (!buffer) {
        LOG_ERROR(logger, "Could not allocate host buffer");
        ko_qv_free_plane(block.data);
    }
    return buffer;
}
void ko_qv_free_host_buffer(ko_qv_host_buffer* buffer) {
    if (!buffer) return;
    ko_qv_free_plane(buffer->data);
    delete buffer;
}

std::optional<ko_qv_host_buffer> ko_qv_convert_ko_frame_to_host_buffer(const ko_frame& f) {
    if (f.format < 0 || f.format >= int{std::size(host_buffer_format_of_frame)}) {
        LOG_ERROR("KO_QV_LOGGER", "Equivalent format does not exist in host buffer format");
        return {};
    }
    return ko_qv_host_buffer{f.data, f.width,  f.height,
                             f.size, f.stride, host_buffer_format_of_frame[f.format]};
}
std::optional<ko_frame> ko_qv_convert_host_buffer_to_ko_frame(const ko_qv_host_buffer& b) {
    const auto first = std::begin(host_buffer_format_of_frame), last = std::end(host_buffer_format_of_frame);
    const auto format = std::find(first, last, b.format);
    if (format == last) {
        LOG_ERROR("KO_QV_LOGGER", "Equivalent format does not exist in ko_frame format");
        return {};
    }
    return ko_frame{b.data, b.size, b.width, b.height, static_cast<int32_t>(format - first), b.stride, 0};
}

namespace {
// For each format of the destination, the formats that are converted to it, one digit each
constexpr const char* frame_sources[] = {"0135", "0123", "124", "", "2", "0"};
constexpr const char* host_buffer_sources[] = {"0136", "0123", "125", "", "", "2", "0"};

bool fits(ZelSize inner, ZelSize outer) { return inner.width <= outer.width && inner.height <= outer.height; }

template <class Record, size_t count>
void convert(const Record* src, Record* dst, const char* const (&sources)[count]) {
    require(src && dst, "Invalid input arguments.");
    View<uint8_t> from = view_of(*src);
    const View<uint8_t> to = view_of(*dst);
    require(dst->format < int{count} && strchr(sources[dst->format], '0' + src->format),
            "Conversion from specified input format not supported");
    const bool between_nv12_and_planar = from.layout != to.layout &&
                                         std::min(from.layout, to.layout) == Layout::nv12 &&
                                         std::max(from.layout, to.layout) == Layout::yuv420;
    require(between_nv12_and_planar ? same(from.size, to.size) : fits(from.size, to.size),
            "Invalid input arguments.");
    // Red is in byte 0 when they are written, and in byte 2 when they are read.
    if (from.layout == Layout::rgba) from.layout = Layout::bgra;
    convert(from, part(to, {0, 0, from.size.width, from.size.height}));
}
}

int32_t ko_convert_frame(const ko_frame* src, ko_frame* dst) {
    return guarded("KO_QV_FRAME", [&] { convert(src, dst, frame_sources); }) ? -1 : 0;
}
int32_t ko_qv_convert_host_buffer_no_alloc(const ko_qv_host_buffer* src, ko_qv_host_buffer* dst) {
    return guarded("KO_QV_LOGGER", [&] { convert(src, dst, host_buffer_sources); }) ? -1 : 0;
}

ko_frame* ko_clone_frame(const ko_frame* src, int32_t format) {
    ko_frame* const clone = src ? ko_alloc_frame(src->width, src->height, format) : nullptr;
    if (clone && !ko_convert_frame(src, clone)) return clone;
    ko_free_frame(clone);
    return nullptr;
}
ko_qv_host_buffer* ko_qv_convert_host_buffer(const ko_qv_host_buffer* src, int32_t format) {
    if (!src) return nullptr;
    const int pixel_bytes = format == ko_qv_host_buffer_format_rgba32          ? 4
                            : format == ko_qv_host_buffer_format_yuv422_packed ? 2
                                                                               : 1;
    const int stride = int64_t{src->width} * pixel_bytes <= src->stride ? src->stride : 0;
    ko_qv_host_buffer* const made = ko_qv_alloc_host_buffer(src->width, src->height, stride, format);
    if (made && !ko_qv_convert_host_buffer_no_alloc(src, made)) return made;
    ko_qv_free_host_buffer(made);
    return nullptr;
}

int32_t ko_qv_scale_ko_frame(const ko_frame* src, ko_frame* dst, int32_t interpolation) {
    const auto scale_checked = [&] {
        require(src && dst && src->format == dst->format, "Invalid input args!");
        require(src->format <= ko_frame_format_y8, "Unsupported frame format.");
        scale(view_of(*src), view_of(*dst), operation_for(interpolation));
    };
    return guarded("KO_QV_WARP_ENGINE_REF", scale_checked) ? 1 : 0;
}

int32_t ko_qv_crop_qv_frame(const ko_qv_frame* src, ko_qv_frame* dst) {
    const auto crop = [&] {
        require(src && dst && src->format == dst->format,
                "Frame format of the both frames should be the same.");
        const View<uint8_t> from = view_of(*src), to = view_of(*dst);
        require(fits(to.size, from.size), "Invalid input arguments.");
        copy(centre(from, to.size), to);
    };
    return guarded("KO_QV_FRAME", crop) ? 1 : 0;
}
