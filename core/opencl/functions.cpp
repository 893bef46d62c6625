#include "core/opencl/functions.h"

#include <pthread.h>

#include <atomic>
#include <string>

#include "core/error.h"
#include "platform/parallel.h"
#include "platform/system.h"

static std::atomic<bool> was_used{false}, is_lost{false};
[[maybe_unused]] static const int at_fork =
    pthread_atfork(nullptr, nullptr, [] { is_lost = was_used.load(); });

bool may_use_opencl() {
    if (is_lost) return false;
    if (!was_used) {
        // Drivers are loaded next. A child (fork) that is made meanwhile would end where it loads anything
        // itself, as oneTBB does at its start. From this call on, children do without oneTBB.
        may_use_tbb();
        was_used = true;
    }
    return true;
}
void require_opencl() {
    if (!may_use_opencl())
        throw Error(KO_QV_ERR_GENERAL, "OpenCL doesn't work in a child of a process that has used it.");
}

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
