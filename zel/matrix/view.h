// Matrices and vectors with any distance between their elements.
#pragma once
#include <initializer_list>

#include "zel/core/types.h"

namespace zel {

template <class T> struct Vector {
    T* data;
    int64_t stride;   // in bytes

    T& operator[](int64_t i) const { return *byte_offset(data, i * stride); }
};

template <class T> struct Matrix {
    T* data;
    int64_t stride1, stride2;

    T& operator()(int64_t row, int64_t column) const {
        return *byte_offset(data, row * stride1 + column * stride2);
    }
};

inline bool are_strides(std::initializer_list<int> strides) {
    for (int stride : strides)
        if (stride < 1 || stride % int{sizeof(float)}) return false;
    return true;
}
}
