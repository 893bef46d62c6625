#include "engines/merge/ghost_map.h"

#include <algorithm>

#include "core/numbers.h"
#include "core/vector_code.h"
#include "engines/merge/ghost_map.clh"
#include "platform/parallel.h"

namespace {
struct Amplification {
    uint16_t gain;
    bool inverted;
    Arithmetic arithmetic;
};
}

// Rows of a band: the sums of columns follow from one row to the next. `columns` has room for them and for
// `radius` more on either side.
template <int radius> VECTOR_CODE static void box_rows(Plane<const uint8_t> src, int begin, int end,
                                                       const Amplification& amplification, uint16_t* columns,
                                                       Plane<uint8_t> dst) {
    const auto [gain, inverted, arithmetic] = amplification;
    const int width = src.width;
    uint16_t* const down = columns + radius;
    std::fill_n(down, width, 0);
    for (int j = -radius - 1; j < radius; ++j) {
        const uint8_t* const row = src.nearest_row(begin + j);
        for (int x = 0; x < width; ++x) down[x] += row[x];
    }
    const auto sum_at = [down](int x) {
        uint16_t sum = 0;
        for (int i = -radius; i <= radius; ++i) sum += down[x + i];
        return sum;
    };
    const BoxArea area = box_area(radius);
    const uint8_t flipped = inverted ? 255 : 0;
    for (int y = begin; y < end; ++y) {
        const uint8_t *const last = src.nearest_row(y + radius), *const gone =
                                                                     src.nearest_row(y - radius - 1);
        for (int x = 0; x < width; ++x) down[x] += last[x] - gone[x];
        std::fill_n(columns, radius, down[0]);
        std::fill_n(down + width, radius, down[width - 1]);
        uint8_t* const to = dst.row(y);
        if (arithmetic == Arithmetic::whole_numbers) {
            const uint32_t factor = (gain << (6 + area.bits)) / area.samples,
                           below_half = (1 << (area.bits - 1)) - 1;
            const uint16_t most = inverted ? 255 * area.samples : 0;
            for (int x = 0; x < width; ++x) {
                const uint32_t sum = std::abs(most - sum_at(x)),
                               share = (sum + below_half + (sum >> area.bits & 1)) >> area.bits;
                to[x] = std::min<uint32_t>(rounded<10>(share * factor), 255) ^ flipped;
            }
        } else {
            for (int x = 0; x < width; ++x) to[x] = amplified(sum_at(x), area, gain, flipped);
        }
    }
}

void box_with_gain(Plane<const uint8_t> src, int radius, int gain, bool inverted, Arithmetic arithmetic,
                   Plane<uint8_t> dst) {
    const auto rows = radius == 1 ? box_rows<1> : radius == 2 ? box_rows<2> : box_rows<4>;
    parallel_for_bands(dst.height, 16, [&](int begin, int end) {
        const Image<uint16_t> columns({src.width + 2 * radius, 1});
        rows(src, begin, end, {static_cast<uint16_t>(gain), inverted, arithmetic}, columns->data, dst);
    });
}
