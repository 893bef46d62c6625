// PoCL, the OpenCL device of the tests, leaves memory of its own behind, and has its own stack for signals.
#pragma GCC visibility push(default)
extern "C" {
const char* __lsan_default_suppressions() { return "leak:libpocl"; }
const char* __asan_default_options() { return "use_sigaltstack=0"; }
}
