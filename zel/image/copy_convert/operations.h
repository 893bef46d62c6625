// Operations that copy pixels or change their type. Steps are the distances of rows in bytes.
#pragma once
#include "zel/core/operation.h"

ZelStatus zelImgCopy_8u_c1(const uint8_t* src, int src_step, uint8_t* dst, int dst_step, ZelSize roi);
