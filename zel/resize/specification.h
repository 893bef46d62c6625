// What every resize reads: for each destination column and row, where in the source it lies.
#pragma once
#include "zel/core/types.h"
#include "zel/resize/operations.h"

struct ZelResizeAxis {
    int32_t src_length, dst_length;
    int32_t src_period, dst_period;   // the lengths without their common divisor
    int32_t taps;                     // how many source samples make a destination sample; 0 for nearest
    int32_t index, weights;           // of the tables, in bytes from the start of the specification

    // Where the source of a destination sample's period begins
    int period_of(int i) const { return i / dst_period * src_period; }
};

// How the weights are kept
enum class ZelResizeForm : int32_t {
    none,
    fractions,   // f32: the share of the second of two samples
    fixed,       // two 16-bit shares of 16384, that of the first sample in the lower half
    taps,        // f32: those of all first samples, then those of all second ones, and so on
    period,      // f32: one destination sample after the other, until their pattern repeats
};

struct ZelResizeSpec {
    static constexpr uint32_t valid = 0x4B617389;

    uint32_t tag;
    int32_t interpolation;
    ZelResizeForm form;
    ZelResizeAxis x, y;
    int32_t sample_size;   // for linear only; the others are the same for all

    const int32_t* index(const ZelResizeAxis& axis) const { return table<int32_t>(axis.index); }
    template <class Weight> const Weight* weights(const ZelResizeAxis& axis) const {
        return table<Weight>(axis.weights);
    }

    // The column or row that a caller's source pointer shows for a tile which begins at `offset`
    int source_of(const ZelResizeAxis& axis, int offset) const;

  private:
    template <class T> const T* table(int32_t offset) const {
        return reinterpret_cast<const T*>(reinterpret_cast<const char*>(this) + offset);
    }
};

// The caller's memory may start anywhere; specifications and rows of samples start at a multiple of 64 bytes.
template <class T> T* aligned(const void* memory) {
    return reinterpret_cast<T*>((reinterpret_cast<uintptr_t>(memory) + 63) & ~uintptr_t{63});
}
