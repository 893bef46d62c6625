#include "core/rounding.clh"

typedef struct Motion {
    Real c[9];   // takes a pixel of the destination to where the source shows it
} Motion;

static inline Real within(Real position, int last) {   // what is no number becomes 0
    position = position > 0 ? position : 0;
    return position < last ? position : last;
}

// Linear interpolation with the roundings of zelWarpLinearPerspective_8u. A pixel has one or two samples.
static inline void warp(global const uint8_t* from, DevicePlane source, Motion motion, global uint8_t* to,
                        DevicePlane destination, int channels) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    const int last_column = source.width / channels - 1, last_row = source.height - 1;
    const Real x0 = motion.c[1] * y + motion.c[2], y0 = motion.c[4] * y + motion.c[5],
               w0 = motion.c[7] * y + motion.c[8];
    int at[samples_at_once], across[samples_at_once], down[samples_at_once];   // weights in 16384ths
    for (int i = 0; i < samples_at_once; ++i) {
        const Real x = first + i, part = 1 / (motion.c[6] * x + w0);
        const float column = within((motion.c[0] * x + x0) * part, last_column),
                    row = within((motion.c[3] * x + y0) * part, last_row);
        const int left = min((int)column, last_column - 1), top = min((int)row, last_row - 1);
        at[i] = place(source, left * channels, top);
        across[i] = round_to_int((column - left) * 16384);
        down[i] = round_to_int((row - top) * 16384);
    }
    uint8_t warped[2][samples_at_once];
    for (int channel = 0; channel < channels; ++channel)
        for (int i = 0; i < samples_at_once; ++i) {
            global const uint8_t *const top = from + at[i] + channel, *const bottom = top + source.stride;
            const int right = across[i], left = 16384 - right;
            const int above = (top[0] * left + top[channels] * right) >> 8,
                      below = (bottom[0] * left + bottom[channels] * right) >> 8;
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
