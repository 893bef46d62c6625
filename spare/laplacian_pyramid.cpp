#include "spare/laplacian_pyramid.h"

#include "core/convert.h"
#include "core/error.h"
#include "core/scale.h"
#include "platform/parallel.h"
#include "spare/roi.h"
#include "zel/filter/operations.h"

static PyramidLayout layout_of(ZelSize picture, PyramidShape shape) {
    require(shape.levels >= 1, "Invalid input argument - 'depth'.");
    require(shape.taps == 3 || shape.taps == 5, "Pyramids have 3 or 5 taps.");
    return pyramid_layout(picture, shape.levels,
                          shape.taps == 3 ? PyramidPlacement::packed : PyramidPlacement::packed_rounded_up);
}

ZelSize packed_size(ZelSize picture, PyramidShape shape) { return layout_of(picture, shape).buffer; }

template <class Sample>
static std::vector<Plane<Sample>> levels_of(Plane<Sample> frame, ZelSize picture, PyramidShape shape) {
    const PyramidLayout layout = layout_of(picture, shape);
    require(frame.width >= layout.buffer.width && frame.height >= layout.buffer.height,
            "The frame has no room for the pyramid.");
    std::vector<Plane<Sample>> levels{frame.part({0, 0, picture.width, picture.height})};
    for (const ZelRect& level : layout.levels) {
        require(level.width && level.height, "The picture is too small for so many levels.");
        levels.push_back(frame.part(level));
    }
    return levels;
}

// Across, then down. The source begins half the taps to the left of and above dst.
template <class Sample>
static void smooth(Plane<const Sample> src, int taps, int divisor, Plane<Sample> dst) {
    static constexpr int32_t three[] = {1, 2, 1}, five[] = {1, 4, 6, 4, 1};
    const int32_t* const kernel = taps == 3 ? three : five;
    const int radius = taps / 2;
    const Image<Sample> rows({dst.width, dst.height + 2 * radius});
    if constexpr (sizeof(Sample) == 1) {
        check(zelImgFilterRow_8u_c1(src.data + radius, src.stride, rows->data, rows->stride, rows->size(),
                                    kernel, taps, radius, divisor));
        check(zelImgFilterColumn_8u_c1(rows->row(radius), rows->stride, dst.data, dst.stride, dst.size(),
                                       kernel, taps, radius, divisor));
    } else {
        check(zelImgFilterRow_16s_c1(src.data + radius, src.stride, rows->data, rows->stride, rows->size(),
                                     kernel, taps, radius, divisor));
        check(zelImgFilterColumn_16s_c1(rows->row(radius), rows->stride, dst.data, dst.stride, dst.size(),
                                        kernel, taps, radius, divisor));
    }
}

void ko_qv_build_gaussian_pyramid(Plane<const uint8_t> picture, PyramidShape shape, Plane<uint8_t> frame) {
    const auto levels = levels_of(frame, picture.size(), shape);
    copy(picture, levels[0]);
    for (int i = 1; i < shape.levels; ++i) {
        const ZelSize size = levels[i - 1].size();
        const Image<uint8_t> bordered =
            ko_qv_get_roi<uint8_t>(levels[i - 1], widened({0, 0, size.width, size.height}, shape.taps / 2));
        const Image<uint8_t> smoothed(size);
        smooth<uint8_t>(bordered, shape.taps, shape.taps == 3 ? 4 : 16, smoothed);
        ko_qv_resize_plane(smoothed, levels[i], zelInterNearest);
    }
}

// Four times the samples of a level, at the size of the one above
static Image<int16_t> expanded(Plane<const uint8_t> level, ZelSize size, int taps) {
    const Image<int16_t> bordered =
        ko_qv_get_roi<int16_t>(level, widened({0, 0, level.width, level.height}, 1));
    const Image<int16_t> spread({2 * bordered->width, 2 * bordered->height});
    Image<int16_t> result(size);
    parallel_for(bordered->height, [&](int y) {
        std::fill_n(spread->row(2 * y + 1), spread->width, 0);
        for (int x = 0; x < bordered->width; ++x) {
            spread->row(2 * y)[2 * x] = 4 * bordered->row(y)[x];
            spread->row(2 * y)[2 * x + 1] = 0;
        }
    });
    // Levels have the even samples of the one above, but with 3 taps the odd ones of odd sides.
    const auto skipped = [&](int side) { return taps == 3 && side % 2 == 0; };
    const int left = skipped(size.width), above = skipped(size.height);
    smooth<int16_t>(spread->part({left, above, spread->width - left, spread->height - above}), taps,
                    taps == 3 ? 2 : 8, result);
    return result;
}

void ko_qv_build_laplacian_pyramid(Plane<const uint8_t> picture, PyramidShape shape, Plane<int16_t> frame) {
    const Image<uint8_t> smoothed(packed_size(picture.size(), shape));
    ko_qv_build_gaussian_pyramid(picture, shape, smoothed);
    const auto from = levels_of<uint8_t>(smoothed, picture.size(), shape);
    const auto to = levels_of(frame, picture.size(), shape);
    for (int i = 0; i < shape.levels; ++i) {
        Image<int16_t> next;
        if (i + 1 < shape.levels) next = expanded(from[i + 1], to[i].size(), shape.taps);
        parallel_for(to[i].height, [&](int y) {
            for (int x = 0; x < to[i].width; ++x)
                to[i].row(y)[x] = 4 * from[i].row(y)[x] - (next->data ? next->row(y)[x] : 0);
        });
    }
}

void ko_qv_sharpening_apply(Plane<int16_t> frame, ZelSize picture, PyramidShape shape, int end, int amount) {
    const auto levels = levels_of(frame, picture, shape);
    for (int i = 0; i < std::min(end, shape.levels - 1); ++i)
        parallel_for(levels[i].height, [&](int y) {
            int16_t* const row = levels[i].row(y);
            for (int x = 0; x < levels[i].width; ++x)
                row[x] = std::clamp<int>(rounded<4>(row[x] * (16 + amount)), INT16_MIN, INT16_MAX);
        });
}

void ko_qv_reconstruct_laplacian_pyramid(Plane<const int16_t> frame, PyramidShape shape,
                                         Plane<uint8_t> picture, const Plane<const uint8_t>* least) {
    const auto levels = levels_of(frame, picture.size(), shape);
    std::vector<Plane<const uint8_t>> limits;
    if (least) limits = levels_of(*least, picture.size(), shape);
    Image<uint8_t> last;
    for (int i = shape.levels - 1; i >= 0; --i) {
        const Plane<const int16_t> level = levels[i];
        const Image<int16_t> next = last->data ? expanded(last, level.size(), shape.taps) : Image<int16_t>();
        Image<uint8_t> current(level.size());
        parallel_for(level.height, [&](int y) {
            for (int x = 0; x < level.width; ++x) {
                const int sum = level.row(y)[x] + (next->data ? next->row(y)[x] : 0);
                current->row(y)[x] = std::clamp<int>(rounded<2>(sum), least ? limits[i].row(y)[x] : 0, 255);
            }
        });
        last = std::move(current);
    }
    copy(last, picture);
}

void pyramid_blend_8u_p1(Plane<const uint8_t> a, Plane<const uint8_t> b, Plane<const uint8_t> weight,
                         PyramidShape shape, Plane<uint8_t> out) {
    const ZelSize size = packed_size(out.size(), shape);
    const Image<int16_t> of_a(size), of_b(size);
    const Image<uint8_t> weights(size);
    ko_qv_build_laplacian_pyramid(a, shape, of_a);
    ko_qv_build_laplacian_pyramid(b, shape, of_b);
    ko_qv_build_gaussian_pyramid(weight, shape, weights);
    const auto from = levels_of<int16_t>(of_a, out.size(), shape),
               to = levels_of<int16_t>(of_b, out.size(), shape);
    const auto shares = levels_of<uint8_t>(weights, out.size(), shape);
    for (int i = 0; i < shape.levels; ++i)
        parallel_for(to[i].height, [&](int y) {
            int16_t* const row = to[i].row(y);
            for (int x = 0; x < to[i].width; ++x) {
                const int share = shares[i].row(y)[x];
                row[x] += rounded<8>(from[i].row(y)[x] * share) - rounded<8>(row[x] * share);
            }
        });
    ko_qv_reconstruct_laplacian_pyramid(of_b, shape, out);
}
