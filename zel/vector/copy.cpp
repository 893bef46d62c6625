#include <string.h>

#include "zel/vector/operations.h"

ZelStatus zelVecCopy_8u(const uint8_t* src, uint8_t* dst, int len) {
    if (!src || !dst) return zelStsNullPtrErr;
    if (len < 1) return zelStsSizeErr;
    memcpy(dst, src, len);
    return zelStsNoErr;
}
