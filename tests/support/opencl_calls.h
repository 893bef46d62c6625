// OpenCL's functions, changed for a test, to show a device that isn't at hand
#pragma once
#include <utility>

#include "core/opencl/functions.h"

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
