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
