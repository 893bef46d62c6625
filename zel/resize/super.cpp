#include "zel/resize/area.h"
#include "zel/resize/tile.h"

using namespace zel;

// 1 / (source pixels that one destination pixel covers)
static float factor_of(const ZelResizeAxis& x, const ZelResizeAxis& y) {
    if (zelDispatchLevel == zelCpuLevelPortable)
        return static_cast<float>(double(x.dst_period) / x.src_period *
                                  (double(y.dst_period) / y.src_period));
    return float(x.dst_period) / float(x.src_period) * (float(y.dst_period) / float(y.src_period));
}

template <class Sample> static void super_sample(const Tile<Sample>& tile) {
    const ZelResizeSpec& spec = tile.spec;
    const ZelResizeAxis &x = spec.x, &y = spec.y;
    if (x.src_length == x.dst_length && y.src_length == y.dst_length) {
        for (int row = 0; row < tile.height; ++row)
            std::copy_n(tile.src_row(tile.y + row) + tile.x, tile.width, tile.dst_row(row));
        return;
    }
    const float factor = factor_of(x, y);
    const ZelResizePeriod period{x.src_period,  x.dst_period,           x.taps,
                                 spec.index(x), spec.weights<float>(x), y.src_length != y.dst_length};
    const int first = spec.source_of(x, tile.x), last_pixel = tile.x + tile.width - 1,
              last = x.period_of(last_pixel) +
                     period.index[int64_t{last_pixel % x.dst_period} * x.taps + x.taps - 1];

    float* const sums = aligned<float>(tile.buffer);   // of the columns from the first to the last
    const float* const sums_of_period = byte_offset(sums, (x.period_of(tile.x) - first) * int64_t{4});
    for (int row = 0; row < tile.height; ++row) {
        const int above = y.period_of(tile.y + row);
        const int64_t begin = int64_t{(tile.y + row) % y.dst_period} * y.taps;
        bool anew = true;
        for (int64_t k = begin; k < begin + y.taps; ++k)
            if (const float weight = spec.weights<float>(y)[k]; weight != 0) {
                by_type<Sample>(zelResizeAddRow_8u, zelResizeAddRow_16u)(
                    tile.src_row(above + spec.index(y)[k]) + first, weight, anew, sums, last - first + 1);
                anew = false;
            }
        by_type<Sample>(zelResizeAverage_8u, zelResizeAverage_16u)(
            sums_of_period, period, tile.x % x.dst_period, factor, tile.dst_row(row), tile.width);
    }
}

ZEL_RESIZE(zelImgResizeSuper_8u_c1, uint8_t, zelInterSuper, super_sample)
ZEL_RESIZE(zelImgResizeSuper_16u_c1, uint16_t, zelInterSuper, super_sample)
