// What every resize reads: for each destination column and row, where in the source it lies.
#pragma once
#include "zel/core/types.h"
#include "zel/resize/operations.h"

struct ZelResizeAxis {
    int32_t src_length, dst_length;
    int32_t index, weights;   // of the tables, in bytes from the start of the specification
};

// How the weights are kept
enum class ZelResizeForm : int32_t {
    none,
    fractions,   // f32: the share of the second of two samples
    fixed,       // two 16-bit shares of 16384, that of the first sample in the lower half
};

struct ZelResizeSpec {
    static constexpr uint32_t valid = 0x4B617389;

    uint32_t tag;
    int32_t interpolation;
    int32_t sample_size;
    ZelResizeForm form;
    int32_t half_taps;   // how many samples on either side take part
    ZelResizeAxis x, y;

    const int32_t* index(const ZelResizeAxis& axis) const { return table<int32_t>(axis.index); }
    template <class Weight> const Weight* weights(const ZelResizeAxis& axis) const {
        return table<Weight>(axis.weights);
    }

  private:
    template <class T> const T* table(int32_t offset) const {
        return reinterpret_cast<const T*>(reinterpret_cast<const char*>(this) + offset);
    }
};

// The caller's memory may start anywhere; the specification starts at a multiple of 64 bytes. Null stays
// null.
inline ZelResizeSpec* aligned(const ZelResizeSpec* memory) {
    return reinterpret_cast<ZelResizeSpec*>((reinterpret_cast<uintptr_t>(memory) + 63) & ~uintptr_t{63});
}
