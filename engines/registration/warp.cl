#include "core/samples.clh"

// high + low: twice the digits of a float. Many devices have no double precision.
typedef struct TwoFloats {
    float high, low;
} TwoFloats;

// Takes a pixel of the destination to where the source shows it.
typedef struct Motion {
    TwoFloats c[9];
} Motion;

// What rounding takes from the high one goes into the low one.
static inline TwoFloats add_product(TwoFloats sum, TwoFloats factor, float number) {
    const float product = factor.high * number, high = sum.high + product, added = high - sum.high;
    const float lost = fma(factor.high, number, -product) + (sum.high - (high - added)) + (product - added);
    const TwoFloats result = {high, fma(factor.low, number, sum.low) + lost};
    return result;
}
static inline TwoFloats transformed(const TwoFloats* c, float x, float y) {
    return add_product(add_product(c[2], c[1], y), c[0], x);
}

// dividend / divisor, within the source: nearly so, and then the rest from the remainder. `part` is 1 /
// divisor.
static inline float position(TwoFloats dividend, TwoFloats divisor, float part, int last) {
    const float nearly = dividend.high * part, remainder = fma(-nearly, divisor.high, dividend.high) +
                                                           fma(-nearly, divisor.low, dividend.low);
    return within_range(fma(remainder, part, nearly), 0, last);
}

// From 0 to 1. Floats between 512 and 1024 count in 16384ths, with their lowest bits.
static inline uint16_t in_16384ths(float part) { return as_int(part + 768); }

// Linear interpolation with the roundings of zelWarpLinearPerspective_8u. A pixel has one or two samples.
static inline void warp(global const uint8_t* from, DevicePlane source, Motion motion, global uint8_t* to,
                        DevicePlane destination, int channels) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    const int last_column = source.width / channels - 1, last_row = source.height - 1;
    const int last_cell = max(last_column - 1, 0), last_cell_row = max(last_row - 1, 0);
    // A single column or row is its own neighbour.
    const int beside = last_column ? channels : 0, beneath = last_row ? source.stride : 0;
    int at[samples_at_once];
    uint16_t across[samples_at_once], down[samples_at_once];   // weights in 16384ths
    for (int i = 0; i < samples_at_once; ++i) {
        const int x = first + i;
        const TwoFloats divisor = transformed(motion.c + 6, x, y);
        const float part = 1 / divisor.high;
        const float column = position(transformed(motion.c, x, y), divisor, part, last_column),
                    row = position(transformed(motion.c + 3, x, y), divisor, part, last_row);
        const int left = min((int)column, last_cell), top = min((int)row, last_cell_row);
        at[i] = place(source, left * channels, top);
        across[i] = in_16384ths(column - left);
        down[i] = in_16384ths(row - top);
    }
    uint8_t warped[2][samples_at_once];
    for (int channel = 0; channel < channels; ++channel)
        for (int i = 0; i < samples_at_once; ++i) {
            global const uint8_t *const top = from + at[i] + channel, *const bottom = top + beneath;
            const uint16_t right = across[i], left = 16384 - right, lower = down[i], upper = 16384 - lower;
            const uint16_t above = (top[0] * left + top[beside] * right) >> 8,
                           below = (bottom[0] * left + bottom[beside] * right) >> 8;
            warped[channel][i] = (above * upper + below * lower + 33) >> 20;
        }
    global uint8_t* const out = to + place(destination, first * channels, y);
    const int count = min(samples_at_once, destination.width / channels - first);
    for (int i = 0; i < count; ++i)
        for (int channel = 0; channel < channels; ++channel) out[i * channels + channel] = warped[channel][i];
}

kernel void warp_luma(PLANE_ARGUMENTS(const uint8_t, from), Motion motion, PLANE_ARGUMENTS(uint8_t, to)) {
    warp(from, from_plane, motion, to, to_plane, 1);
}
kernel void warp_colours(PLANE_ARGUMENTS(const uint8_t, from), Motion motion, PLANE_ARGUMENTS(uint8_t, to)) {
    warp(from, from_plane, motion, to, to_plane, 2);
}
