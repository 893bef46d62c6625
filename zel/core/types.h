// What every operation on pixels takes and returns.
#pragma once
#include <stdint.h>

struct ZelSize {
    int width, height;
};

struct ZelPoint {
    int x, y;
};

struct ZelRect {
    int x, y, width, height;
};

namespace zel {
using u8 = uint8_t;
using u16 = uint16_t;
using u32 = uint32_t;
using s16 = int16_t;
using s32 = int32_t;
using s64 = int64_t;
using f32 = float;
using f64 = double;

template <bool first, class A, class B> struct Choice { using Type = A; };
template <class A, class B> struct Choice<false, A, B> { using Type = B; };
template <bool first, class A, class B> using Choose = typename Choice<first, A, B>::Type;

template <class T> [[gnu::always_inline]] inline T* byte_offset(T* p, int64_t bytes) {
    return reinterpret_cast<T*>(reinterpret_cast<uintptr_t>(p) + static_cast<uintptr_t>(bytes));
}
}
