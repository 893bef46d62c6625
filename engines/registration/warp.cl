#include "core/rounding.clh"

// Takes a pixel of the destination to where the source shows it. Many devices have no double precision, so
// these are whole numbers: the last three, which make the divisor, in 2^-56, the others in 2^-47.
typedef struct Motion {
    uint64_t c[9];   // negative ones as two's complements
} Motion;

static inline uint64_t sum(const uint64_t* c, uint32_t x, uint32_t y) { return c[0] * x + c[1] * y + c[2]; }

// Numbers beyond those of 32 bits become the last ones.
static inline int to_int(float value) { return (int)clamp(value, -2147483648.0f, 2147483520.0f); }

// dividend / divisor, within the source. Single precision finds it nearly, in 4096ths, and then the rest from
// the remainder, which fits into 64 bits even where its terms don't. `part` is 1 / divisor.
static inline float position(uint64_t dividend, uint64_t divisor, float part, int last) {
    const int64_t nearly = to_int((int)(dividend >> 32) * part * (1 << 21));
    const uint64_t remainder = (dividend << 21) - nearly * divisor;
    const int64_t quotient = nearly * (1 << 24) + to_int((int)(remainder >> 32) * part * (1 << 24));
    return clamp(quotient * (1 / 68719476736.0f), 0.0f, (float)last);
}

// Linear interpolation with the roundings of zelWarpLinearPerspective_8u. A pixel has one or two samples.
static inline void warp(global const uint8_t* from, DevicePlane source, Motion motion, global uint8_t* to,
                        DevicePlane destination, int channels) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    const int last_column = source.width / channels - 1, last_row = source.height - 1;
    // A single column or row is its own neighbour.
    const int beside = last_column ? channels : 0, beneath = last_row ? source.stride : 0;
    int at[samples_at_once], across[samples_at_once], down[samples_at_once];   // weights in 16384ths
    for (int i = 0; i < samples_at_once; ++i) {
        const int x = first + i;
        const uint64_t divisor = sum(motion.c + 6, x, y);
        const float part = 1.0f / (int)(divisor >> 32);
        const float column = position(sum(motion.c, x, y), divisor, part, last_column),
                    row = position(sum(motion.c + 3, x, y), divisor, part, last_row);
        const int left = max(min((int)column, last_column - 1), 0), top = max(min((int)row, last_row - 1), 0);
        at[i] = place(source, left * channels, top);
        across[i] = round_to_int((column - left) * 16384);
        down[i] = round_to_int((row - top) * 16384);
    }
    uint8_t warped[2][samples_at_once];
    for (int channel = 0; channel < channels; ++channel)
        for (int i = 0; i < samples_at_once; ++i) {
            global const uint8_t *const top = from + at[i] + channel, *const bottom = top + beneath;
            const int right = across[i], left = 16384 - right;
            const int above = (top[0] * left + top[beside] * right) >> 8,
                      below = (bottom[0] * left + bottom[beside] * right) >> 8;
            warped[channel][i] = (above * (16384 - down[i]) + below * down[i] + 33) >> 20;
        }
    global uint8_t* const out = to + place(destination, first * channels, y);
    const int count = min(samples_at_once, destination.width / channels - first);
    for (int i = 0; i < count; ++i)
        for (int channel = 0; channel < channels; ++channel) out[i * channels + channel] = warped[channel][i];
}

kernel void warp_luma(global const uint8_t* from, DevicePlane source, Motion motion, global uint8_t* to,
                      DevicePlane destination) {
    warp(from, source, motion, to, destination, 1);
}
kernel void warp_colours(global const uint8_t* from, DevicePlane source, Motion motion, global uint8_t* to,
                         DevicePlane destination) {
    warp(from, source, motion, to, destination, 2);
}
