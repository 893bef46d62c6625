// The outcome of every operation: 0 is success, a negative status an error after which nothing was written,
// a positive one a warning about finished work.
#pragma once
#include <stdint.h>

enum ZelStatus : int32_t {
#define ZEL_STATUS(code, name, text) name = code,
#define ZEL_STATUS_BARE(code, name, text) name = code,
#include "zel/core/status_list.h"
};

// A constant text for logs; codes that no operation returns have one too.
const char* zelGetStatusString(ZelStatus status);
