// What the tests need for PoCL, their OpenCL device
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>

namespace {
namespace fs = std::filesystem;

// Calls act(program, its place in `to`) for each program in a folder of PoCL's, which has them two levels
// down.
template <class Act> void for_each_program(const fs::path& from, const fs::path& to, const Act& act) {
    for (const fs::directory_entry& group : fs::directory_iterator(from)) {
        if (!group.is_directory()) continue;
        fs::create_directories(to / group.path().filename());
        for (const fs::directory_entry& program : fs::directory_iterator(group))
            act(program, to / group.path().filename() / program.path().filename());
    }
}

// ctest runs each test in a process of its own, several at a time. PoCL fails in one that finds a program
// which another is still writing. So each has a folder with links to those that are finished, and adds its
// own to them at the end.
class Programs : public testing::Environment {
    void SetUp() override {
        const char* const folder = std::getenv("POCL_CACHE_DIR");
        // The child of a death test has its parent's, which waits.
        if (!folder || std::string(folder).ends_with("." + std::to_string(getppid()))) return;
        finished_ = folder;
        own_ = std::string(folder) + "." + std::to_string(getpid());
        fs::create_directories(finished_);
        fs::remove_all(own_);   // A process that crashed may have had this number.
        for_each_program(finished_, own_, [](const fs::directory_entry& program, const fs::path& link) {
            fs::create_directory_symlink(program, link);
        });
        setenv("POCL_CACHE_DIR", own_.c_str(), 1);
    }
    void TearDown() override {
        if (!fs::exists(own_)) return;
        for_each_program(own_, finished_, [](const fs::directory_entry& program, const fs::path& place) {
            std::error_code is_there;
            if (!program.is_symlink()) fs::rename(program, place, is_there);
        });
        fs::remove_all(own_);
    }
    fs::path finished_, own_;
};
const testing::Environment* const programs = testing::AddGlobalTestEnvironment(new Programs);
}   // namespace

// PoCL has its own stack for signals, and threads that live until the process ends. The search for leaks
// crashes on these, so it is left to the tests without a device.
#pragma GCC visibility push(default)
extern "C" {
int __lsan_is_turned_off() { return dlopen("libOpenCL.so.1", RTLD_NOW | RTLD_NOLOAD) != nullptr; }
const char* __asan_default_options() { return "use_sigaltstack=0"; }
}
