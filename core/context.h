#pragma once
#include "include/ko_qv.h"

// What ko_qv_init makes and every pipeline builds on. The interfaces are the host's, and any may be null.
struct ko_qv_context {
    ko_qv_acceleration_api* acceleration;
    ko_qv_env* env;
    ko_qv_memory_callbacks* memory;
};
