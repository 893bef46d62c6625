// Where tables of bytes spend their time: dst[i] = table[src[i]]. Both may be the same row.
#pragma once
#include "zel/core/operation.h"

ZEL_OPERATION(zelLookUp_8u, void(const uint8_t* table, const uint8_t* src, uint8_t* dst, int count));
