// Curves from one 16-bit value to another
#pragma once
#include <cstdint>

enum class CurveMode : uint32_t {
    search,
    equal_segments,          // a power of two long
    power_of_two_segments,   // after the first point: from 1, 2, 4, ...
    table                    // an entry for each value
};

// Straight lines between points
struct ko_qv_pwl_lut {
    uint16_t x[4097], y[4097];
    uint16_t count;   // of points
    uint8_t shift;    // how many bits the results have
    CurveMode mode;
};

// Values outside the points give the first or the last one. In a mode that isn't listed, values stay as they
// are.
uint16_t ko_qv_pwl_lut_apply(const ko_qv_pwl_lut& lut, uint16_t value);
