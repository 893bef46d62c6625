// Whole numbers kept within a range. In sources that are built for every level only.
#pragma once
#include "zel/core/vec.h"

namespace zel::ZEL_LEVEL {

template <class T> constexpr T lowest = is_signed<T> ? T(1ll << (8 * sizeof(T) - 1)) : T(0);
template <class T> constexpr T highest = T(~lowest<T>);

template <class T> T smaller(T a, T b) { return a < b ? a : b; }
template <class T> T larger(T a, T b) { return a > b ? a : b; }

// The nearest value that T can hold; for a vector, the value stays in its wide samples.
template <class T, class Value> Value saturated(Value value) {
    return smaller(larger(value, Value(lowest<T>)), Value(highest<T>));
}
}
