#include "core/convert.h"

#include <vector>

#include "core/error.h"
#include "core/image.h"
#include "zel/image/copy_convert/operations.h"
#include "zel/resize/operations.h"

void copy(Plane<const uint8_t> src, Plane<uint8_t> dst) {
    check(zelImgCopy_8u_c1(src.data, src.stride, dst.data, dst.stride, src.size()));
}
void copy(Nv12<const uint8_t> src, Nv12<uint8_t> dst) {
    copy(src.luma, dst.luma);
    copy(src.chroma, dst.chroma);
}

static int nearest(int i, int dst_length, int src_length) {
    return static_cast<int>((i + 0.5) * (static_cast<double>(src_length) / dst_length) - 1e-10);
}

template <int channels> static void scale_nearest(Plane<const uint8_t> src, Plane<uint8_t> dst) {
    const int src_pixels = src.width / channels, dst_pixels = dst.width / channels;
    std::vector<int> columns(dst_pixels);
    for (int x = 0; x < dst_pixels; ++x) columns[x] = nearest(x, dst_pixels, src_pixels) * channels;
    for (int y = 0; y < dst.height; ++y) {
        const uint8_t* const from = src.row(nearest(y, dst.height, src.height));
        uint8_t* to = dst.row(y);
        for (int column : columns)
            for (int channel = 0; channel < channels; ++channel) *to++ = from[column + channel];
    }
}

void scale_nearest(Nv12<const uint8_t> src, Nv12<uint8_t> dst) {
    scale_nearest<1>(src.luma, dst.luma);
    scale_nearest<2>(src.chroma, dst.chroma);
}

static void scale_linear(Plane<const uint8_t> src, Plane<uint8_t> dst) {
    int spec_bytes, init_bytes, buffer_bytes;
    check(zelImgResizeGetSize_8u(src.size(), dst.size(), zelInterLinear, 0, &spec_bytes, &init_bytes));
    std::vector<uint8_t> memory(spec_bytes);
    const auto spec = reinterpret_cast<ZelResizeSpec*>(memory.data());
    check(zelImgResizeLinearInit_8u(src.size(), dst.size(), spec));
    check(zelImgResizeGetBufferSize(spec, dst.size(), 1, &buffer_bytes));
    std::vector<uint8_t> buffer(buffer_bytes);
    check(zelImgResizeLinear_8u_c1(src.data, src.stride, dst.data, dst.stride, {0, 0}, dst.size(),
                                   zelBorderReplicate, nullptr, spec, buffer.data()));
}

void scale_linear(Nv12<const uint8_t> src, Nv12<uint8_t> dst) {
    scale_linear(src.luma, dst.luma);
    const auto each = [](Plane<const uint8_t> chroma, const auto& copy_sample) {
        for (int y = 0; y < chroma.height; ++y)
            for (int x = 0; x < chroma.width / 2; ++x) copy_sample(x, y);
    };
    Image<uint8_t> from({src.chroma.width / 2, src.chroma.height}),
        to({dst.chroma.width / 2, dst.chroma.height});
    for (int channel = 0; channel < 2; ++channel) {
        each(src.chroma, [&](int x, int y) { from->row(y)[x] = src.chroma.row(y)[2 * x + channel]; });
        scale_linear(Plane<const uint8_t>(from), Plane<uint8_t>(to));
        each(dst.chroma, [&](int x, int y) { dst.chroma.row(y)[2 * x + channel] = to->row(y)[x]; });
    }
}
