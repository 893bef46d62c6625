// PoCL, the OpenCL device of the tests, has its own stack for signals, and threads that live until the
// process ends. The search for leaks crashes on these, so it is left to the tests without a device.
#include <dlfcn.h>

#pragma GCC visibility push(default)
extern "C" {
int __lsan_is_turned_off() { return dlopen("libOpenCL.so.1", RTLD_NOW | RTLD_NOLOAD) != nullptr; }
const char* __asan_default_options() { return "use_sigaltstack=0"; }
}
