// dst[i] = table[src[i]], the loop behind all tables for bytes. Bytes may be looked up in place.
#pragma once
#include "zel/core/operation.h"

ZEL_OPERATION(zelLookUp_8u, void(const uint8_t* table, const uint8_t* src, uint8_t* dst, int count));
ZEL_OPERATION(zelLookUp_8u16u, void(const uint16_t* table, const uint8_t* src, uint16_t* dst, int count));
