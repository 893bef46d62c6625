// The vendor's GPUs have a unit that finds blocks. OpenCL reaches it through an extension.
#pragma once
#include "core/opencl/kernel.h"

struct AcceleratorFunctions {
    void* (*create)(cl_context context, cl_uint type, size_t size, const void* description, cl_int* code);
    cl_int (*release)(void* accelerator);
};

class MotionAccelerator {
  public:
    MotionAccelerator(ko_qv_opencl_handler& device, AcceleratorFunctions functions,
                      ko_qv_opencl_kernel search);

    // As the search that stands in for it. `found` has been queued only.
    void find_blocks(const DeviceImage<uint8_t>& plane, const DeviceImage<uint8_t>& other,
                     const DeviceMemory& predictions, const DeviceMemory& found);

  private:
    struct Release {
        cl_int (*function)(void*);
        void operator()(void* accelerator) const {
            if (may_use_opencl()) function(accelerator);
        }
    };

    ko_qv_opencl_handler& device_;
    std::unique_ptr<void, Release> accelerator_;
    ko_qv_opencl_kernel search_;
};

// Null where the device has none
std::unique_ptr<MotionAccelerator> motion_accelerator(ko_qv_opencl_handler& device);
