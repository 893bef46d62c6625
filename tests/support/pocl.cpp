// What the tests need for PoCL, their OpenCL device
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

namespace {
// ctest runs each test in a process of its own, several at a time. PoCL fails in one that finds a program
// which another is still writing, so that each test keeps the programs that it builds in a folder of its own.
struct OwnPrograms : testing::Environment {
    void SetUp() override {
        if (const char* const shared = std::getenv("POCL_CACHE_DIR"))
            setenv("POCL_CACHE_DIR", (std::string(shared) + "/" + GTEST_FLAG_GET(filter)).c_str(), 1);
    }
};
const testing::Environment* const own_programs = testing::AddGlobalTestEnvironment(new OwnPrograms);
}   // namespace

// PoCL has its own stack for signals, and threads that live until the process ends. The search for leaks
// crashes on these, so it is left to the tests without a device.
#pragma GCC visibility push(default)
extern "C" {
int __lsan_is_turned_off() { return dlopen("libOpenCL.so.1", RTLD_NOW | RTLD_NOLOAD) != nullptr; }
const char* __asan_default_options() { return "use_sigaltstack=0"; }
}
