// OpenCL's functions, changed for a test, to show a device that isn't at hand, and one that the library
// doesn't call
#pragma once
#include <utility>

#include "core/opencl/functions.h"
#include "platform/system.h"

// Its owner and all objects that were made there and still exist
inline cl_uint references_to(cl_context context) {
    const auto clGetContextInfo = reinterpret_cast<decltype(::clGetContextInfo)*>(
        library_function("libOpenCL.so.1", "clGetContextInfo"));
    cl_uint count = 0;
    clGetContextInfo(context, CL_CONTEXT_REFERENCE_COUNT, sizeof count, &count, nullptr);
    return count;
}

// Another function in place of one of OpenCL's, while this lives
template <class Function> class ReplacedCall {
  public:
    ReplacedCall(OpenclCall<Function> OpenclFunctions::*name, Function* by)
        : function_((const_cast<OpenclFunctions&>(opencl()).*name).function),
          original(std::exchange(function_, by)) {}
    ReplacedCall(const ReplacedCall&) = delete;
    ~ReplacedCall() { function_ = original; }

  private:
    Function*& function_;

  public:
    Function* const original;
};

// A device whose groups have at most 24 work items, while this lives
class SmallGroups {
    static constexpr size_t largest = 24;
    static inline decltype(::clEnqueueNDRangeKernel)* enqueue;

    const ReplacedCall<decltype(clGetKernelWorkGroupInfo)> limits_{
        &OpenclFunctions::clGetKernelWorkGroupInfo,
        [](cl_kernel, cl_device_id, cl_kernel_work_group_info, size_t, void* most, size_t*) -> cl_int {
            return *static_cast<size_t*>(most) = largest, CL_SUCCESS;
        }};
    const ReplacedCall<decltype(clEnqueueNDRangeKernel)> runs_{
        &OpenclFunctions::clEnqueueNDRangeKernel,
        [](cl_command_queue queue, cl_kernel kernel, cl_uint dimensions, const size_t* offset,
           const size_t* items, const size_t* group, cl_uint count, const cl_event* events, cl_event* event) {
            return group && group[0] > largest
                       ? CL_INVALID_WORK_GROUP_SIZE
                       : enqueue(queue, kernel, dimensions, offset, items, group, count, events, event);
        }};

  public:
    SmallGroups() { enqueue = runs_.original; }
};
