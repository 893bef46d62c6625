#include "core/convert.h"

#include <algorithm>
#include <cstring>

#include "core/colour.h"
#include "core/error.h"
#include "core/image.h"
#include "zel/image/copy_convert/operations.h"

static bool is_rgb(Layout layout) { return layout >= Layout::rgb; }
static bool has_interleaved_chroma(Layout layout) {
    return layout == Layout::nv12 || layout == Layout::yuv422;
}

void copy(Plane<const uint8_t> src, Plane<uint8_t> dst) {
    if (src.data != dst.data) check(zelImgCopy_8u_c1(src.data, src.stride, dst.data, dst.stride, src.size()));
}
void copy(const View<const uint8_t>& src, const View<uint8_t>& dst) {
    require(src.layout == dst.layout && src.sample_size == dst.sample_size,
            "Frame format of the both frames should be the same.");
    require(src.size.width == dst.size.width, "Width of the both frames should be the same.");
    require(src.size.height == dst.size.height, "Height of the both frames should be the same.");
    for (int i = 0; i < 3 && src.planes[i].data; ++i) copy(src.planes[i], dst.planes[i]);
}

namespace {
void copy_row(const uint8_t* from, int from_step, uint8_t* to, int to_step, int count) {
    if (from_step == 1 && to_step == 1)
        memcpy(to, from, count);
    else if (from_step == 2 && to_step == 1)   // the compiler makes vector code of it
        for (int x = 0; x < count; ++x) to[x] = from[2 * x];
    else
        for (int x = 0; x < count; ++x) to[x * to_step] = from[x * from_step];
}
void join_rows(const uint8_t* u, const uint8_t* v, uint8_t* to, int width) {
    for (int x = 0; x < width; ++x) {
        to[2 * x] = u[x];
        to[2 * x + 1] = v[x];
    }
}

// U and V stay interleaved, as if they were of one kind.
template <class Byte> Channel<Byte> interleaved_chroma(const View<Byte>& view) {
    if (view.layout == Layout::nv12) return {view.planes[1], 1};
    const Plane<Byte>& packed = view.planes[0];
    return {{packed.data + 1, view.size.width, view.size.height, packed.stride}, 2};
}
}

void copy(const Channel<const uint8_t>& from, const Channel<uint8_t>& to) {
    for (int y = 0; y < to.height; ++y) {
        const int source_y = from.height == to.height  ? y
                             : from.height > to.height ? 2 * y
                                                       : std::min(y / 2, from.height - 1);
        const uint8_t *const row = from.row(source_y), *const below = from.row(source_y + 1);
        uint8_t* const out = to.row(y);
        if (from.width >= 2 * to.width)
            for (int x = 0; x < to.width; ++x) {
                const int left = 2 * x * from.step, right = left + from.step;
                out[x * to.step] = (row[left] + row[right] + below[left] + below[right]) >> 2;
            }
        else if (2 * from.width <= to.width)
            for (int x = 0; x < to.width; ++x)
                out[x * to.step] = row[std::min(x / 2, from.width - 1) * from.step];
        else
            copy_row(row, from.step, out, to.step, std::min(from.width, to.width));
    }
}

static void convert_chroma(const View<const uint8_t>& src, const View<uint8_t>& dst) {
    const auto from = channels_of(src);
    const auto to = channels_of(dst);
    if (src.layout == Layout::grey) {
        for (const Plane<uint8_t>& plane : {dst.planes[1], dst.planes[2]})
            for (int y = 0; y < plane.height; ++y) memset(plane.row(y), 0, plane.width);
    } else if (has_interleaved_chroma(src.layout) && has_interleaved_chroma(dst.layout)) {
        copy(interleaved_chroma(src), interleaved_chroma(dst));
        // The last column of an odd number ends with half a pair: U, as its neighbour's.
        if (dst.layout == Layout::yuv422 && dst.size.width % 2)
            for (int y = 0; y < dst.size.height; ++y) {
                uint8_t* const end = dst.planes[0].row(y) + dst.planes[0].width;
                end[-1] = end[-5];
            }
    } else if (src.layout == Layout::yuv420 && dst.layout == Layout::nv12) {
        for (int y = 0; y < to[1].height; ++y)
            join_rows(from[1].row(y), from[2].row(y), dst.planes[1].row(y), to[1].width);
    } else {
        for (int i = 1; i < 3; ++i) copy(from[i], to[i]);
    }
}

static bool overlap(Plane<const uint8_t> a, Plane<const uint8_t> b) {
    const auto end = [](Plane<const uint8_t> plane) { return plane.row(plane.height - 1) + plane.width; };
    return a.data && b.data && a.data < end(b) && b.data < end(a);
}

View<const uint8_t> readable(const View<const uint8_t>& src, const View<uint8_t>& dst, Reading reading,
                             std::array<Image<uint8_t>, 3>& aside) {
    View<const uint8_t> result = src;
    for (int i = 0; i < 3; ++i) {
        Plane<const uint8_t>& from = result.planes[i];
        const Plane<uint8_t>& to = dst.planes[i];
        const bool coincide = from.data == to.data && from.width == to.width && from.stride == to.stride;
        if (coincide && reading == Reading::once) continue;
        if (std::ranges::none_of(dst.planes, [&](Plane<uint8_t> plane) { return overlap(from, plane); }))
            continue;
        aside[i] = Image<uint8_t>(from.size());
        copy(from, aside[i]);
        from = aside[i];
    }
    return result;
}

void convert(const View<const uint8_t>& source, const View<uint8_t>& dst) {
    // Red, green and blue are read twice for YUV: for luma, then for colour.
    const bool is_read_twice = is_rgb(source.layout) && !is_rgb(dst.layout);
    std::array<Image<uint8_t>, 3> aside;
    const View<const uint8_t> src =
        readable(source, dst, is_read_twice ? Reading::again : Reading::once, aside);

    if (src.layout == dst.layout) return copy(src, dst);
    require(dst.layout != Layout::yuv422 || src.layout == Layout::nv12,
            "Packed 4:2:2 is made of NV12 alone.");
    if (is_rgb(src.layout) != is_rgb(dst.layout)) {
        is_rgb(dst.layout) ? yuv_to_rgb(src, dst) : rgb_to_yuv(src, dst);
    } else if (is_rgb(dst.layout)) {
        for (int i = 0; i < 3; ++i) copy(channels_of(src)[i], channels_of(dst)[i]);
    } else {
        copy(channels_of(src)[0], channels_of(dst)[0]);
        convert_chroma(src, dst);
    }
    if (dst.layout == Layout::bgra || dst.layout == Layout::rgba)
        for (int y = 0; y < dst.size.height; ++y)
            for (int x = 0; x < dst.size.width; ++x) dst.planes[0].row(y)[4 * x + 3] = 255;
}

View<uint8_t> part(const View<uint8_t>& picture, ZelRect part) {
    View<uint8_t> result{picture.layout, picture.sample_size, {part.width, part.height}, {}};
    const ZelSize before{part.x, part.y};
    for (int i = 0; i < 3 && picture.planes[i].data; ++i) {
        const auto [left, above] = plane_shape(picture.layout, picture.sample_size, before, i);
        const auto [row_bytes, rows] = plane_shape(picture.layout, picture.sample_size, result.size, i);
        result.planes[i] =
            picture.planes[i].part({static_cast<int>(left), above, static_cast<int>(row_bytes), rows});
    }
    return result;
}
View<uint8_t> centre(const View<uint8_t>& picture, ZelSize size) {
    const int mask = has_shared_colour(picture.layout) ? ~1 : ~0;
    return part(picture, {(picture.size.width - size.width) / 2 & mask,
                          (picture.size.height - size.height) / 2 & mask, size.width, size.height});
}

Nv12<const uint8_t> nv12_view(const ko_frame& frame, Nv12Image& converted) {
    if (frame.format != ko_frame_format_yuv422_packed) return nv12_view(frame);
    const View<uint8_t> packed = view_of(frame);
    converted = Nv12Image(packed.size);
    convert(packed, converted);
    return converted;
}

int32_t ko_qv_convert_qv_frame(const ko_qv_frame* src, ko_qv_frame* dst) {
    // For each format of the destination, the formats that are converted to it
    static constexpr const char* sources[] = {"", "", "", "4789", "0345", "045", "", "389", "3479", "378"};
    const auto convert_checked = [&] {
        require(src && dst, "Invalid input arguments.");
        const View<uint8_t> from = view_of(*src), to = view_of(*dst);
        require(strchr(sources[dst->format], '0' + src->format),
                "Conversion from specified input format not supported");
        require(same(from.size, to.size), "Invalid input arguments.");
        convert(from, to);
    };
    return guarded("KO_QV_FRAME", convert_checked) ? -1 : 0;
}
