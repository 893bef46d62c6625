#include "engines/enhance/denoise_chroma.clh"

#include "core/samples.clh"

// The small planes lie below each other in one, Y above U above V.

// Samples at 1 / factor of the size, from one or two channels, which go into the first planes of `small`
static inline void reduce(global const uint8_t* from, DevicePlane source, int factor, int channels,
                          global float* to, DevicePlane small) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1), height = small.height / 3;
    const int width = small.width - 2 * chroma_radius;
    if (first >= width) return;
    const int taps = 4 * factor, before = 2 * factor - (factor + 1) / 2;
    const int left = first * factor - before, columns = (samples_at_once + 3) * factor;
    const bool inside = left >= 0 && (left + columns) * channels <= source.width;
    float sums[(samples_at_once + 3) * 4] = {0};
    for (int tap = 0; tap < taps; ++tap) {
        const float weight = reducing_weight(tap, factor);
        global const uint8_t* const row =
            from + place(source, 0, clamp(y * factor - before + tap, 0, source.height - 1));
        if (inside)
            for (int i = 0; i < columns * channels; ++i) sums[i] += row[left * channels + i] * weight;
        else
            for (int i = 0; i < columns * channels; ++i)
                sums[i] += row[clamp(left + i / channels, 0, source.width / channels - 1) * channels +
                               i % channels] *
                           weight;
    }
    const int count = min(samples_at_once, width - first);
    for (int channel = 0; channel < channels; ++channel) {
        global float* const row = to + place(small, chroma_radius, y + channel * height);
        float reduced[samples_at_once] = {0};
        for (int tap = 0; tap < taps; ++tap)
            for (int x = 0; x < samples_at_once; ++x)
                reduced[x] += reducing_weight(tap, factor) * sums[(x * factor + tap) * channels + channel];
        for (int x = 0; x < count; ++x) row[first + x] = round_to_byte(reduced[x]);
        for (int i = 1; i <= chroma_radius; ++i) {
            if (first == 0) row[-i] = row[0];
            if (first + count == width) row[width - 1 + i] = row[width - 1];
        }
    }
}
kernel void reduce_luma(global const uint8_t* from, DevicePlane source, global float* to, DevicePlane small) {
    reduce(from, source, 4, 1, to, small);
}
kernel void reduce_chroma(global const uint8_t* from, DevicePlane source, global float* to,
                          DevicePlane small) {
    reduce(from, source, 2, 2, to + small.height / 3 * small.stride, small);   // below luma
}

kernel void smooth(global const float* planes, DevicePlane small, global const float* variance,
                   DevicePlane blocks, DenoiseChromaStrengths strengths, global float* to,
                   DevicePlane destination) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    if (first >= destination.width) return;
    const int height = small.height / 3;
    const int count = samples_at_once == 1 ? 1 : min(samples_at_once, destination.width - first);
    float noise[samples_at_once];
    for (int i = 0; i < count; ++i) noise[i] = noise_of_sample(variance, blocks, first + i, y) / 16;
    int rows[2 * chroma_radius + 1];
    for (int i = 0; i <= 2 * chroma_radius; ++i)
        rows[i] = (clamp(y + i - chroma_radius, 0, height - 1) - y) * small.stride;
    global const float* const luma = planes + place(small, chroma_radius + first, y);
    float u[samples_at_once], v[samples_at_once];
    const ChromaRow row = {luma, luma + height * small.stride, luma + 2 * height * small.stride, count};
    smooth_chroma_row(row, rows, noise, strengths, u, v);
    for (int i = 0; i < count; ++i) {
        to[place(destination, first + i, y)] = u[i];
        to[place(destination, first + i, y + height)] = v[i];
    }
}

// A row of interleaved colour at its full size, from planes of U and V, which lie below each other and have
// half of that. So each of their samples makes two pairs.
kernel void enlarge(global const float* planes, DevicePlane small, global uint8_t* to,
                    DevicePlane destination) {
    const int first = get_global_id(0) * samples_at_once, y = get_global_id(1);
    if (4 * first >= destination.width) return;
    const int height = small.height / 2, left = first - 2;
    const bool inside = left >= 0 && left + samples_at_once + 4 <= small.width;
    uint8_t parts[4][samples_at_once], enlarged[4 * samples_at_once];
    for (int channel = 0; channel < 2; ++channel) {
        float sums[samples_at_once + 4] = {0};
        for (int tap = 0; tap < 4; ++tap) {
            const float weight = enlarging_weight(tap, y % 2);
            global const float* const row =
                planes + place(small, 0, clamp(y / 2 + y % 2 - 2 + tap, 0, height - 1) + channel * height);
            if (inside)
                for (int i = 0; i < samples_at_once + 4; ++i) sums[i] += row[left + i] * weight;
            else
                for (int i = 0; i < samples_at_once + 4; ++i)
                    sums[i] += row[clamp(left + i, 0, small.width - 1)] * weight;
        }
        for (int second = 0; second < 2; ++second) {
            float between[samples_at_once] = {0};
            for (int tap = 0; tap < 4; ++tap)
                for (int x = 0; x < samples_at_once; ++x)
                    between[x] += enlarging_weight(tap, second) * sums[x + second + tap];
            for (int x = 0; x < samples_at_once; ++x)
                parts[2 * second + channel][x] = round_to_byte(between[x]);
        }
    }
    for (int x = 0; x < samples_at_once; ++x)
        for (int i = 0; i < 4; ++i) enlarged[4 * x + i] = parts[i][x];
    store_bytes(enlarged, 4 * samples_at_once, to, destination, 4 * first, y);
}
