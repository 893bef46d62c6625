#include "spare/border.h"

#include <bit>
#include <vector>

#include "core/error.h"
#include "core/numbers.h"
#include "platform/parallel.h"
#include "spare/roi.h"
#include "zel/filter/operations.h"

// Calls body(y, begin, end) for all samples but those of the inner rectangle.
static void along_edges(ZelSize size, int left, int top, int right, int bottom, const auto& body) {
    parallel_for(size.height, [&](int y) {
        if (y < top || y >= bottom || left >= right) return body(y, 0, size.width);
        body(y, 0, left);
        body(y, right, size.width);
    });
}

// How wide a zone is that a warp reaches into
static int zone(int reach, int unit) {
    require(reach >= 0 && reach < 1 << 30, "No warp reaches so far.");
    return round_up(reach, unit);
}
// The zones end at multiples of 64 columns and 32 rows from the upper left corner.
static void along_zones(ZelSize size, int across, int down, const auto& body) {
    along_edges(size, across, down, size.width / 64 * 64 - across, size.height / 32 * 32 - down, body);
}

void ko_qv_preproc_frame_border(Plane<uint8_t> luma, int across, int down) {
    along_zones(luma.size(), zone(across, 64) + 64, zone(down, 32), [&](int y, int begin, int end) {
        uint8_t* const row = luma.row(y);
        for (int x = begin; x < end; ++x) row[x] = std::max<uint8_t>(row[x], 1);
    });
}

void ko_qv_border_create_mask(Plane<const uint8_t> warped_luma, Plane<uint8_t> mask, int across, int down) {
    parallel_for(mask.height, [&](int y) { std::fill_n(mask.row(y), mask.width, 0); });
    along_zones(mask.size(), zone(across, 64), zone(down, 32), [&](int y, int begin, int end) {
        const uint8_t* const from = warped_luma.row(y);
        uint8_t* const to = mask.row(y);
        for (int x = begin; x < end; ++x) to[x] = from[x] ? 0 : 255;
    });
    along_edges(mask.size(), 2, 2, mask.width - 2, mask.height - 2,
                [&](int y, int begin, int end) { std::fill(mask.row(y) + begin, mask.row(y) + end, 255); });
}

// Sums over 2 * radius + 1 samples across the edge, with 255 beyond it. A mark grows by half the radius and
// fades over the other half.
static void smooth(Plane<uint8_t> mask, ZelRect band, bool vertical, int radius) {
    if (band.width < 1 || band.height < 1) return;
    const int taps = 2 * radius + 1, log2_divisor = std::bit_width(static_cast<unsigned>(taps)) - 1;
    const double gain = static_cast<float>(taps) / static_cast<float>(taps - (radius + 4));
    const int multiplier = static_cast<int>(std::round(gain * 1024 / (1 << log2_divisor)));

    const int across = vertical ? 0 : radius, down = vertical ? radius : 0;
    const Image<uint8_t> source = ko_qv_get_roi<uint8_t>(
        mask, {band.x - across, band.y - down, band.width + 2 * across, band.height + 2 * down},
        {zelBorderConstant, 255});
    const Image<uint8_t> means({band.width, band.height});
    const std::vector<int32_t> ones(taps, 1);
    check((vertical ? zelImgFilterColumn_8u_c1 : zelImgFilterRow_8u_c1)(
        source->row(down) + across, source->stride, means->data, means->stride, means->size(), ones.data(),
        taps, radius, 1 << log2_divisor));
    for (int y = 0; y < band.height; ++y)
        for (int x = 0; x < band.width; ++x)
            mask.row(band.y + y)[band.x + x] = static_cast<uint8_t>(std::min<int64_t>(
                ko_qv_round_shift(int64_t{means->row(y)[x]} * multiplier, 10 - log2_divisor), 255));
}

// `shared` is how many luma samples in a row or column have one of the channel's.
static void blend(const Channel<uint8_t>& warped, const Channel<const uint8_t>& source,
                  Plane<const uint8_t> mask, const WarpBorders& bands, int shared) {
    const int right = warped.width - (shared * warped.width % 64 + round_up(bands.right_border, 64)) / shared;
    along_edges(warped.size(), round_up(bands.left_border, 64) / shared, bands.top_border / shared, right,
                warped.height - bands.bottom_border / shared, [&](int y, int begin, int end) {
                    const uint8_t *const weights = mask.row(shared * y), *const from = source.row(y);
                    uint8_t* const to = warped.row(y);
                    for (int x = begin; x < end; ++x) {
                        const int weight = weights[shared * x];
                        uint8_t& sample = to[x * warped.step];
                        sample = rounded<8>(from[x * source.step] * weight + sample * (255 - weight));
                    }
                });
}

void ko_qv_border_process(const View<uint8_t>& warped, const View<const uint8_t>& source, Plane<uint8_t> mask,
                          const WarpBorders& bands, int radius) {
    require(radius >= 4 && radius < 1024, "Filter region 1d failed.");
    const auto [width, height] = mask.size();
    const auto fit = [](int one, int other, int side) {
        return std::min(one, other) >= 0 && std::max(one, other) <= side;
    };
    require(fit(bands.top_border, bands.bottom_border, height) &&
                fit(bands.left_border, bands.right_border, width),
            "The bands are larger than the picture.");
    constexpr int strip = 128;
    parallel_for_bands(width, strip, [&, h = height](int begin, int end) {
        smooth(mask, {begin, 0, end - begin, bands.top_border}, true, radius);
        smooth(mask, {begin, h - bands.bottom_border, end - begin, bands.bottom_border}, true, radius);
    });
    parallel_for_bands(height, strip, [&, w = width](int begin, int end) {
        smooth(mask, {0, begin, bands.left_border, end - begin}, false, radius);
        smooth(mask, {w - bands.right_border, begin, bands.right_border, end - begin}, false, radius);
    });
    const auto to = channels_of(warped);
    const auto from = channels_of(source);
    for (int i = 0; i < 3; ++i) blend(to[i], from[i], mask, bands, i ? 2 : 1);
}
