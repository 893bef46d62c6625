#include "zel/core/rows.h"
#include "zel/vector/operations.h"

namespace zel::ZEL_LEVEL {

template <class T> static void fill(T* dst, int64_t len, T value) {
    for (int64_t i = 0; i < len; ++i) dst[i] = value;
}

ZelStatus zelVecSet_8u(uint8_t value, uint8_t* dst, int len) {
    return for_each_row(fill<u8>, {dst, 0}, {len, 1}, value);
}
ZelStatus zelVecSet_32f(float value, float* dst, int len) {
    return for_each_row(fill<f32>, {dst, 0}, {len, 1}, value);
}
ZelStatus zelVecSet_64f(double value, double* dst, int len) {
    return for_each_row(fill<f64>, {dst, 0}, {len, 1}, value);
}
}
