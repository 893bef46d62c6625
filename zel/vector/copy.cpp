#include <string.h>

#include "zel/vector/operations.h"

template <class T> static ZelStatus copy(const T* src, T* dst, int len) {
    if (!src || !dst) return zelStsNullPtrErr;
    if (len < 1) return zelStsSizeErr;
    memcpy(dst, src, len * sizeof(T));
    return zelStsNoErr;
}

ZelStatus zelVecCopy_8u(const uint8_t* src, uint8_t* dst, int len) { return copy(src, dst, len); }
ZelStatus zelVecCopy_32s(const int32_t* src, int32_t* dst, int len) { return copy(src, dst, len); }
ZelStatus zelVecCopy_32f(const float* src, float* dst, int len) { return copy(src, dst, len); }
