// The processor's floating-point control register (MXCSR) for the length of one operation.
#pragma once
#include <stdint.h>
#include <xmmintrin.h>

inline constexpr uint32_t zelMxcsrRounding = 0x6000, zelMxcsrTowardZero = 0x6000;
inline constexpr uint32_t zelMxcsrFlushToZero = 0x8000;   // results that are too small for a normal number

[[gnu::always_inline]] inline uint32_t zelGetMxcsr() { return _mm_getcsr(); }

// Reserved bits are left out: setting one stops the process.
[[gnu::always_inline]] inline void zelSetMxcsr(uint32_t value) { _mm_setcsr(value & 0xFFFF); }

// Sets the bits of the mask alone and returns the register as it was.
inline uint32_t zelSetMxcsrMasked(uint32_t value, uint32_t mask) {
    const uint32_t before = zelGetMxcsr();
    zelSetMxcsr((before & ~mask) | (value & mask));
    return before;
}

// rounding: 0 to nearest, 0x2000 down, 0x4000 up, 0x6000 toward zero, or a register saved before.
inline uint32_t zelSetMxcsrRounding(uint32_t rounding) {
    return zelSetMxcsrMasked(rounding, zelMxcsrRounding);
}
