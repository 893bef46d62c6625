#include "zel/core/rows.h"
#include "zel/vector/operations.h"

namespace zel::ZEL_LEVEL {

static void fill(f32* dst, int64_t len, f32 value) {
    for (int64_t i = 0; i < len; ++i) dst[i] = value;
}

ZelStatus zelVecSet_32f(float value, float* dst, int len) {
    return for_each_row(fill, {dst, 0}, {len, 1}, value);
}
}
