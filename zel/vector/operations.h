// Operations on vectors of `len` elements.
#pragma once
#include "zel/core/operation.h"

ZelStatus zelVecCopy_8u(const uint8_t* src, uint8_t* dst, int len);
ZEL_OPERATION(zelVecSet_32f, ZelStatus(float value, float* dst, int len));
