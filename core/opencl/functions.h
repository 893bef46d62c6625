// OpenCL's functions, found at run time: a host without OpenCL misses nothing but the devices.
//     opencl().clFinish(queue);   throws an Error that names the function and its code if it fails
#pragma once
#define CL_TARGET_OPENCL_VERSION 120
#include <CL/cl.h>

#include <memory>
#include <type_traits>

void check_opencl(const char* function, cl_int code);

// False in a child process (fork) of one that has used OpenCL. There, each call might wait forever: for the
// driver's threads, which only the parent has, or for a lock that one of them held.
bool may_use_opencl();
void require_opencl();   // throws there

template <class Function> struct OpenclCall {
    const char* name;
    Function* function;

    template <class... Arguments> auto operator()(Arguments... arguments) const {
        require_opencl();
        if constexpr (std::is_invocable_r_v<cl_int, Function, Arguments...>) {
            check_opencl(name, function(arguments...));
        } else {   // what makes an object gives its code through a last argument
            cl_int code;
            const auto made = function(arguments..., &code);
            check_opencl(name, code);
            return made;
        }
    }
};

#define OPENCL_FUNCTIONS(DO)              \
    DO(clGetPlatformIDs)                  \
    DO(clGetPlatformInfo)                 \
    DO(clGetDeviceIDs)                    \
    DO(clGetDeviceInfo)                   \
    DO(clCreateContext)                   \
    DO(clReleaseContext)                  \
    DO(clCreateCommandQueue)              \
    DO(clReleaseCommandQueue)             \
    DO(clFinish)                          \
    DO(clGetEventProfilingInfo)           \
    DO(clReleaseEvent)                    \
    DO(clCreateProgramWithSource)         \
    DO(clCreateProgramWithBuiltInKernels) \
    DO(clCreateProgramWithBinary)         \
    DO(clBuildProgram)                    \
    DO(clGetProgramBuildInfo)             \
    DO(clReleaseProgram)                  \
    DO(clCreateKernel)                    \
    DO(clGetKernelInfo)                   \
    DO(clGetKernelWorkGroupInfo)          \
    DO(clSetKernelArg)                    \
    DO(clEnqueueNDRangeKernel)            \
    DO(clReleaseKernel)                   \
    DO(clCreateBuffer)                    \
    DO(clCreateImage)                     \
    DO(clEnqueueReadImage)                \
    DO(clEnqueueCopyBufferToImage)        \
    DO(clEnqueueMapBuffer)                \
    DO(clEnqueueUnmapMemObject)           \
    DO(clReleaseMemObject)                \
    DO(clGetExtensionFunctionAddressForPlatform)

struct OpenclFunctions {
#define MEMBER(name) OpenclCall<decltype(::name)> name;
    OPENCL_FUNCTIONS(MEMBER)
#undef MEMBER
};
const OpenclFunctions& opencl();   // throws where the system has no OpenCL

// Owns an object: OpenclOwner<cl_kernel, &OpenclFunctions::clReleaseKernel>
template <auto release> struct OpenclRelease {
    template <class Object> void operator()(Object* object) const {
        if (may_use_opencl()) (opencl().*release).function(object);
    }
};
template <class Object, auto release> using OpenclOwner =
    std::unique_ptr<std::remove_pointer_t<Object>, OpenclRelease<release>>;
