#include "core/border.h"

#include <bit>

#include "core/error.h"
#include "core/numbers.h"
#include "core/tiles.h"
#include "zel/filter/operations.h"

// Between the zones along the edges, whose inner limits lie at multiples of 64 columns and 32 rows from the
// upper left corner
static bool is_inside(int x, int y, ZelSize size, int across, int down) {
    return x >= across && x < size.width / 64 * 64 - across && y >= down && y < size.height / 32 * 32 - down;
}

void ko_qv_preproc_frame_border(Plane<uint8_t> luma, int across, int down) {
    across = round_up(across, 64) + 64;
    down = round_up(down, 32);
    for (int y = 0; y < luma.height; ++y)
        for (int x = 0; x < luma.width; ++x)
            if (!luma.row(y)[x] && !is_inside(x, y, luma.size(), across, down)) luma.row(y)[x] = 1;
}

void ko_qv_border_create_mask(Plane<const uint8_t> warped_luma, Plane<uint8_t> mask, int across, int down) {
    across = round_up(across, 64);
    down = round_up(down, 32);
    for (int y = 0; y < mask.height; ++y)
        for (int x = 0; x < mask.width; ++x) {
            const bool edge = std::min(x, y) < 2 || x >= mask.width - 2 || y >= mask.height - 2;
            const bool from_beyond = !warped_luma.row(y)[x] && !is_inside(x, y, mask.size(), across, down);
            mask.row(y)[x] = edge || from_beyond ? 255 : 0;
        }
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

// `shared` is how many luma samples in a row or column have one of the plane's.
static void blend(Plane<uint8_t> warped, Plane<const uint8_t> source, Plane<const uint8_t> mask,
                  const BorderBands& bands, int shared) {
    const int left = round_up(bands.left, 64) / shared;
    const int right = warped.width - (shared * warped.width % 64 + round_up(bands.right, 64)) / shared;
    const int top = bands.top / shared, bottom = warped.height - bands.bottom / shared;
    for (int y = 0; y < warped.height; ++y)
        for (int x = 0; x < warped.width; ++x) {
            if (y >= top && y < bottom && x >= left && x < right) continue;
            const int weight = mask.row(shared * y)[shared * x];
            uint8_t& sample = warped.row(y)[x];
            sample = static_cast<uint8_t>(
                ko_qv_round_shift(source.row(y)[x] * weight + sample * (255 - weight), 8));
        }
}

void ko_qv_border_process(const View<uint8_t>& warped, const View<const uint8_t>& source, Plane<uint8_t> mask,
                          const BorderBands& bands, int radius) {
    require(radius >= 4, "Filter region 1d failed.");
    const auto [width, height] = mask.size();
    smooth(mask, {0, 0, width, bands.top}, true, radius);
    smooth(mask, {0, height - bands.bottom, width, bands.bottom}, true, radius);
    smooth(mask, {0, 0, bands.left, height}, false, radius);
    smooth(mask, {width - bands.right, 0, bands.right, height}, false, radius);
    for (int i = 0; i < 3; ++i) blend(warped.planes[i], source.planes[i], mask, bands, i ? 2 : 1);
}
