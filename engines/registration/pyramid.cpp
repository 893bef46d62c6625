#include "engines/registration/pyramid.h"

#include <algorithm>
#include <bit>

#include "core/convert.h"
#include "core/error.h"
#include "core/histogram.h"
#include "core/vector_code.h"
#include "platform/parallel.h"

// One row of all columns that have neighbours on both sides
VECTOR_CODE static void halve(const uint8_t* above, const uint8_t* row, const uint8_t* below, int end,
                              uint8_t* to) {
    const auto across = [](const uint8_t* at) { return (at[-1] + 2 * at[0] + at[1]) >> 2; };
#pragma GCC ivdep   // levels lie apart
    for (int x = 1; x < end; ++x)
        to[x] = (across(above + 2 * x) + 2 * across(row + 2 * x) + across(below + 2 * x)) >> 2;
}

void ko_qv_downscale_2x(Plane<const uint8_t> src, Plane<uint8_t> dst) {
    const int last = src.width - 1;
    parallel_for(dst.height, [&](int y) {
        // The first row has none above it.
        const uint8_t *const row = src.row(2 * y),
                             *const below = src.row(std::min(2 * y + 1, src.height - 1)),
                             *const above = y ? src.row(2 * y - 1) : below;
        const auto down = [&](const auto& across) {
            return (across(above) + 2 * across(row) + across(below)) >> 2;
        };
        uint8_t* const to = dst.row(y);
        to[0] = down([&](const uint8_t* r) { return (r[0] + r[std::min(1, last)]) >> 1; });
        halve(above, row, below, src.width / 2, to);
        if (dst.width > std::max(src.width / 2, 1))
            to[dst.width - 1] = down([&](const uint8_t* r) { return (r[last - 1] + 3 * r[last]) >> 2; });
    });
}

PyramidLayout pyramid_layout(ZelSize picture, int levels, PyramidPlacement placement) {
    static constexpr struct {
        int rounding, alignment;
        int first, last;   // levels that lie to the right of the one before; the others lie below it
    } rules[] = {{0, 32, 2, 2}, {1, 32, 2, 3}, {1, 64, 2, 3}, {1, 1, 3, 16}};
    const auto [rounding, alignment, first, last] = rules[static_cast<int>(placement)];
    const bool with_picture = placement <= PyramidPlacement::packed_rounded_up;
    ZelRect level{0, with_picture ? 0 : -picture.height, picture.width, picture.height};
    PyramidLayout layout{{}, with_picture ? picture : ZelSize{}};
    for (int i = 1; i < levels; ++i) {
        if (i >= first && i <= last)
            level.x = round_up(level.x + level.width, alignment);
        else
            level.y += level.height;
        level.width = (level.width + rounding) / 2;
        level.height = (level.height + rounding) / 2;
        layout.levels.push_back(level);
        layout.buffer.width = std::max(layout.buffer.width, level.x + level.width);
        layout.buffer.height = std::max(layout.buffer.height, level.y + level.height);
    }
    layout.buffer.width = round_up(layout.buffer.width, alignment);
    return layout;
}

int ko_qv_pyr_get_depth(ZelSize picture) {
    return std::bit_width(static_cast<uint32_t>(std::min(picture.width, picture.height))) - 1;
}

void ko_qv_build_multires_pyramid(Plane<const uint8_t> picture, int levels, Plane<uint8_t> frame,
                                  const std::array<uint8_t, 256>* tones) {
    require(levels >= 1 && levels <= 16, "Invalid argument - 'depth'.");
    const PyramidLayout layout = pyramid_layout(picture.size(), levels, PyramidPlacement::packed);
    for (const ZelRect& level : layout.levels)
        require(level.x + level.width <= frame.width && level.y + level.height <= frame.height,
                "The frame has no room for the pyramid.");
    Plane<uint8_t> larger = frame.part({0, 0, picture.width, picture.height});
    if (tones)
        map_levels(picture, *tones, larger);
    else
        copy(picture, larger);
    for (const ZelRect& level : layout.levels) {
        if (!level.width || !level.height) break;
        ko_qv_downscale_2x(larger, frame.part(level));
        larger = frame.part(level);
    }
}

Pyramid::Pyramid(Plane<const uint8_t> picture, int levels) : levels_{picture} {
    require(levels >= 1 && levels <= 16, "Invalid argument - 'depth'.");
    if (levels == 1) return;
    const PyramidLayout layout = pyramid_layout(picture.size(), levels, PyramidPlacement::compact);
    smaller_ = Image<uint8_t>(layout.buffer);
    for (const ZelRect& level : layout.levels) {
        ko_qv_downscale_2x(levels_.back(), smaller_->part(level));
        levels_.push_back(smaller_->part(level));
    }
}

Pyramid::Pyramid(Plane<const uint8_t> frame, ZelSize picture, int levels)
    : levels_{frame.part({0, 0, picture.width, picture.height})} {
    for (const ZelRect& level : pyramid_layout(picture, levels, PyramidPlacement::packed).levels)
        levels_.push_back(frame.part(level));
}
