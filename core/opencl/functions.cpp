#include "core/opencl/functions.h"

#include <string>

#include "core/error.h"
#include "platform/system.h"

const OpenclFunctions& opencl() {
#define FIND(name) {#name, reinterpret_cast<decltype(::name)*>(library_function("libOpenCL.so.1", #name))},
    static OpenclFunctions functions{OPENCL_FUNCTIONS(FIND)};
#undef FIND
    return functions;
}

void check_opencl(const char* function, cl_int code) {
    if (code)
        throw Error(KO_QV_ERR_GENERAL,
                    (std::string(function) + " failed (" + std::to_string(code) + ")").c_str());
}
