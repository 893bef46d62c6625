#include "core/scale.h"

#include <array>
#include <memory>
#include <numeric>
#include <vector>

#include "core/convert.h"
#include "core/error.h"
#include "core/frame.h"
#include "platform/parallel.h"
#include "zel/resize/operations.h"

namespace {
constexpr char tag[] = "KO_QV_WARP_ENGINE_REF";

// Calls `body` for each kind of sample, which is a plane to it.
template <class Body>
void for_each_plane(const View<const uint8_t>& src, const View<uint8_t>& dst, const Body& body) {
    require(src.layout == dst.layout, "Formats of input and output frame differs!");
    require(src.sample_size == 1 && src.layout <= Layout::rgb, "Frame format for scaling unsupported!");
    std::array<Image<uint8_t>, 3> aside;
    const auto from = channels_of(readable(src, dst, Reading::again, aside));
    const auto to = channels_of(dst);
    parallel_for(3, [&](int i) {
        if (!from[i].data) return;
        if (from[i].step == 1) return body(from[i], to[i], i);
        const Image<uint8_t> alone(from[i].size()), scaled(to[i].size());
        parallel_for_bands(alone->height, 128, [&](int y, int end) {
            const ZelRect band{0, y, alone->width, end - y};
            copy({from[i].part(band), from[i].step}, {alone->part(band), 1});
        });
        body(alone, scaled, i);
        copy({scaled, 1}, to[i]);
    });
}
}

void ko_qv_resize_plane(Plane<const uint8_t> src, Plane<uint8_t> dst, ZelInterpolation interpolation) {
    // Planes that are smaller than what an interpolation looks at take a simpler one: the colour of small
    // pictures.
    const int side = std::min(src.width, src.height);
    if ((interpolation == zelInterLanczos && side < 6) || (interpolation == zelInterCubicBC && side < 4))
        interpolation = zelInterLinear;
    if (interpolation == zelInterLinear && side < 2) interpolation = zelInterNearest;

    const ZelSize from = src.size(), to = dst.size();
    int spec_size, init_size;
    check(zelImgResizeGetSize_8u(from, to, interpolation, 0, &spec_size, &init_size));
    std::vector<uint8_t> spec_memory(spec_size), init_buffer(init_size);
    ZelResizeSpec* const spec = reinterpret_cast<ZelResizeSpec*>(spec_memory.data());
    const auto source_row = [&](int64_t y) -> int {   // where zel expects the source of a band to begin
        const bool is_exact = interpolation == zelInterNearest || interpolation == zelInterSuper;
        return is_exact ? y * from.height / to.height : y * (static_cast<double>(from.height) / to.height);
    };
    const auto run = [&](ZelStatus init_status, auto* resize, auto... border) {
        check(init_status);
        parallel_for_bands(to.height, 128, [&](int y, int end) {
            const ZelSize band{to.width, end - y};
            int buffer_size;
            check(zelImgResizeGetBufferSize(spec, band, 1, &buffer_size));
            // Averages may ask for hundreds of megabytes but use few, so none are cleared.
            const auto buffer = std::make_unique_for_overwrite<uint8_t[]>(buffer_size);
            check(resize(src.row(source_row(y)), src.stride, dst.row(y), dst.stride, {0, y}, band, border...,
                         spec, buffer.get()));
        });
    };
    constexpr std::nullptr_t no_colour = nullptr;
    switch (interpolation) {
        case zelInterNearest:
            return run(zelImgResizeNearestInit_8u(from, to, spec), zelImgResizeNearest_8u_c1);
        case zelInterLinear:
            return run(zelImgResizeLinearInit_8u(from, to, spec), zelImgResizeLinear_8u_c1,
                       zelBorderReplicate, no_colour);
        case zelInterCubicBC:
            return run(zelImgResizeCubicInit_8u(from, to, 0, 0.5f, spec, init_buffer.data()),
                       zelImgResizeCubic_8u_c1, zelBorderReplicate, no_colour);
        case zelInterSuper: return run(zelImgResizeSuperInit_8u(from, to, spec), zelImgResizeSuper_8u_c1);
        case zelInterLanczos:
            return run(zelImgResizeLanczosInit_8u(from, to, 3, spec, init_buffer.data()),
                       zelImgResizeLanczos_8u_c1, zelBorderReplicate, no_colour);
        default: require(false, "Invalid interpolation type!");
    }
}

void scale(const View<const uint8_t>& src, const View<uint8_t>& dst, ZelInterpolation interpolation) {
    // Where an even side grows by 1, colour keeps its size, and would be written though luma can't be.
    require(interpolation != zelInterSuper ||
                (dst.size.width <= src.size.width && dst.size.height <= src.size.height),
            "Averages make frames smaller only.");
    for_each_plane(src, dst, [&](Plane<const uint8_t> from, Plane<uint8_t> to, int) {
        ko_qv_resize_plane(from, to, interpolation);
    });
}

ZelInterpolation operation_for(int32_t interpolation) {
    constexpr ZelInterpolation known[] = {zelInterNearest, {}, zelInterLinear, zelInterCubicBC, zelInterSuper,
                                          zelInterLanczos};
    require(interpolation >= 0 && interpolation <= ko_qv_interpolation_lanczos &&
                interpolation != ko_qv_interpolation_table,
            "Invalid interpolation type!");
    return known[interpolation];
}

namespace {
// Positions and weights count in 1 / unit, cubic weights in 1 / (4 * unit).
class GdcScaler {
  public:
    GdcScaler(int unit, int32_t interpolation) : unit_(unit), interpolation_(interpolation) {
        require(interpolation >= 0 && interpolation <= ko_qv_interpolation_cubic &&
                    (interpolation != ko_qv_interpolation_table || unit == 1024),
                "Invalid interpolation type for gdc!");
        if (interpolation != ko_qv_interpolation_cubic) return;
        for (int i = 0; i < unit; ++i) {
            const float t = static_cast<float>(i) / unit, one = 4.0f * unit;
            const int last = static_cast<int>(one * (0.5f * t * t * t - 0.5f * t * t)),
                      third = static_cast<int>(one * (-1.5f * t * t * t + 2 * t * t + 0.5f * t)),
                      second = static_cast<int>(one * (1.5f * t * t * t - 2.5f * t * t + 1));
            weights_.push_back({4 * unit - last - third - second, second, third, last});
        }
    }

    // An odd last column or row of luma is left out of the scale.
    void run(Plane<const uint8_t> src, Plane<uint8_t> dst, bool is_luma) const {
        const auto scale = [&](int from, int to) {
            return int64_t{unit_} * ((is_luma ? from / 2 * 2 : from) - 1) / to;
        };
        const int64_t across = scale(src.width, dst.width), down = scale(src.height, dst.height);
        for (int y = 0; y < dst.height; ++y)
            for (int x = 0; x < dst.width; ++x)
                dst.row(y)[x] = static_cast<uint8_t>(sample(src, across * x, down * y));
    }

  private:
    int sample(Plane<const uint8_t> src, int64_t across, int64_t down) const {
        const int column = static_cast<int>(across / unit_), row = static_cast<int>(down / unit_);
        const int x_share = static_cast<int>(across % unit_), y_share = static_cast<int>(down % unit_);
        const auto at = [&](int x, int y) {
            return int{src.row(std::min(row + y, src.height - 1))[std::min(column + x, src.width - 1)]};
        };
        if (interpolation_ == ko_qv_interpolation_linear) {
            const int right = 16 * x_share / unit_, below = 16 * y_share / unit_;
            const auto mixed = [&](int x) { return at(x, 0) * (16 - below) + at(x, 1) * below; };
            return (mixed(0) * (16 - right) + mixed(1) * right) >> 8;
        }
        if (interpolation_ == ko_qv_interpolation_cubic) {
            const auto mixed = [&](const std::array<int, 4>& samples, int share) {
                const int sum =
                    std::inner_product(samples.begin(), samples.end(), weights_[share].begin(), 0);
                return std::clamp(sum >> (unit_ == 64 ? 8 : 12), 0, 255);
            };
            std::array<int, 4> rows;
            for (int y = 0; y < 4; ++y) rows[y] = mixed({at(0, y), at(1, y), at(2, y), at(3, y)}, x_share);
            return mixed(rows, y_share);
        }
        return at(0, 0);   // the table gives each sample itself
    }

    const int unit_;
    const int32_t interpolation_;
    std::vector<std::array<int, 4>> weights_;   // of four samples from left to right
};
}

int32_t ko_qv_scale_frame(const ko_qv_frame* src, ko_qv_frame* dst, int32_t interpolation,
                          int32_t gdc_model) {
    const auto scale_checked = [&] {
        require(src && dst, "Invalid input args!");
        require(gdc_model >= 0 && gdc_model <= 2, "Invalid gdc model value!");
        require(src->format == dst->format, "Formats of input and output frame differs!");
        const View<uint8_t> from = view_of(*src), to = view_of(*dst);
        const bool planar = src->format == ko_qv_frame_format_yuv420;
        if (gdc_model == 0) {
            require(planar || from.layout == Layout::yuv444 || from.layout == Layout::rgb,
                    "Frame format for scaling unsupported!");
            return scale(from, to, operation_for(interpolation));
        }
        require(planar || src->format == ko_qv_frame_format_nv12,
                "Frame format for gdc scaling unsupported!");
        const GdcScaler scaler(gdc_model == 1 ? 64 : 1024, interpolation);
        for_each_plane(from, to, [&](Plane<const uint8_t> a, Plane<uint8_t> b, int plane) {
            scaler.run(a, b, plane == 0);
        });
    };
    return guarded(tag, scale_checked) ? 1 : 0;
}
