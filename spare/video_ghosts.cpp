#include "spare/video_ghosts.h"

#include "platform/parallel.h"
#include "spare/roi.h"

static Image<uint16_t> map_of(ZelSize size, const auto& value) {
    Image<uint16_t> map(size);
    parallel_for(size.height, [&](int y) {
        for (int x = 0; x < size.width; ++x) map->row(y)[x] = to_nearest_even(value(x, y));
    });
    return map;
}

// Beyond the edges, nothing moved.
static Image<uint16_t> with_margin(const Image<uint16_t>& map) {
    const auto [width, height] = map->size();
    return ko_qv_get_roi<uint16_t>(Plane<const uint16_t>(map), widened({0, 0, width, height}, 1),
                                   {zelBorderConstant, 0});
}

// The mean of a block of 2x2 pixels, where the strongest colour counts
static float brightness(const VideoColours& colours, int x, int y) {
    int sum = 0;
    for (int i = 0; i < 4; ++i) {
        const auto sample = [&](int colour) { return colours[colour].row(2 * y + i / 2)[2 * x + i % 2]; };
        sum += std::max({sample(0), sample(1), sample(2)});
    }
    return sum * 0.25f;
}

Image<uint16_t> calculate_ghost_map_cpu(const VideoColours& short_one, const VideoColours& long_one,
                                        const VideoGhostTuning& tuning, float ratio) {
    const auto limit = [=](int level) { return level / 255.0f / ratio * 65535; };   // in the short exposure
    const float bright = limit(tuning.mrg_dg_excl_thr), dark = limit(tuning.mrg_dg_sens),
                darker = limit(tuning.mrg_dg_sens - tuning.mrg_dg_softness);
    const auto [width, height] = short_one[0].size();
    const ZelSize size{width, height}, blocks{width / 2, height / 2};
    const Image<uint16_t> found = with_margin(map_of(blocks, [&](int x, int y) {
        if (brightness(long_one, x, y) / ratio <= bright) return 0.0f;
        const float seen = brightness(short_one, x, y);
        if (darker == dark) return seen <= dark ? 65535.0f : 0.0f;
        return std::clamp((dark - seen) / (dark - darker), 0.0f, 1.0f) * 65535;
    }));
    // The largest of the 3x3 blocks around each, and then their mean
    const Image<uint16_t> grown = with_margin(map_of(blocks, [&](int x, int y) {
        uint16_t most = 0;
        for (int i = 0; i < 9; ++i) most = std::max(most, found->row(y + i / 3)[x + i % 3]);
        return most;
    }));
    const Image<uint16_t> smooth = with_margin(map_of(blocks, [&](int x, int y) {
        int sum = 0;
        for (int i = 0; i < 9; ++i) sum += grown->row(y + i / 3)[x + i % 3];
        return sum / 9.0f;
    }));
    // A block's first pixel has its value. The others lie between it and the next blocks.
    return map_of(size, [&](int x, int y) {
        const uint16_t* const here = smooth->row(y / 2 + 1) + x / 2 + 1;
        const uint16_t* const below = smooth->row(y / 2 + 1 + y % 2) + x / 2 + 1;
        return 0.25f * (here[0] + here[x % 2] + below[0] + below[x % 2]);
    });
}
