#pragma once
#include <memory>
#include <mutex>

#include "include/ko_qv.h"

// What ko_qv_init makes and every pipeline builds on. The interfaces are the host's, and any may be null.
struct ko_qv_context {
    ko_qv_acceleration_api* acceleration;
    ko_qv_memory_callbacks* memory;

    bool profile_kernels = false;
    // Engines get it from opencl_device().
    std::shared_ptr<struct ko_qv_opencl_handler> opencl = {};

    // What ko_qv_load_extensions made, until the host unloads it. One picture at a time uses it.
    void* extensions = nullptr;
    std::mutex extensions_in_use = {};
};
