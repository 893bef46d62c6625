#include "core/opencl/program.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/error.h"
#include "core/opencl/kernel.h"
#include "platform/system.h"
#include "scenes/system_folder.h"

namespace {
struct OpenclProgram : testing::Test {
    ~OpenclProgram() { ko_qv_uninit(context); }

    const SystemFolder folder{"log_dest=0\nlog_level=4\n"};
    ko_qv_context* const context = [] {
        ko_qv_context* made;
        ko_qv_init(&made, nullptr, nullptr, nullptr);
        return made;
    }();
    ko_qv_opencl_handler& device = *opencl_device(*context);
};

TEST_F(OpenclProgram, IsBuiltOnceForItsOptions) {
    cl_program built = nullptr, others[3];
    {
        std::vector<std::jthread> threads;
        for (cl_program& other : others)
            threads.emplace_back([&] { other = opencl_program(device, "tests/core/opencl/kernels", ""); });
        built = opencl_program(device, "tests/core/opencl/kernels", "");
    }
    for (cl_program other : others) EXPECT_EQ(other, built);
    EXPECT_NE(opencl_program(device, "tests/core/opencl/kernels", "-D OTHER"), built);
}

TEST_F(OpenclProgram, TheHostsGoesFirst) {
    const ko_qv_opencl_source hosts[] = {{"GTM", "host"}, {}},
                              librarys[] = {{"gtm", "library"}, {"vme", "own"}, {}};
    EXPECT_STREQ(find_program("gtm", {hosts, librarys}), "host");
    EXPECT_STREQ(find_program("Vme", {hosts, librarys}), "own");
    EXPECT_STREQ(find_program("gtm", {nullptr, librarys}), "library");
    EXPECT_THROW(find_program("other", {hosts, librarys}), Error);
}

TEST_F(OpenclProgram, CompilerNamesFileAndLine) {
    EXPECT_THROW(opencl_program(device, "tests/core/opencl/broken", ""), Error);
    const std::string log = folder.read("qv.log");
    EXPECT_NE(log.find("Build log:"), std::string::npos) << log;
    EXPECT_NE(log.find("tests/core/opencl/broken.cl:3:"), std::string::npos) << log;
    EXPECT_NE(log.find("'nowhere'"), std::string::npos) << log;
}

TEST_F(OpenclProgram, FilesComeFromTheSystemsFolder) {
    device.program_kind = ProgramKind::source;
    EXPECT_THROW(ko_qv_opencl_kernel(device, "own", "count"), Error);
    std::ofstream(folder.path() / "own.cl") << "kernel void count(global int* to) { to[0] = FIRST; }";
    DeviceMemory result(device, sizeof(int));
    ko_qv_opencl_kernel(device, "own", "count", "-D FIRST=5").run({1, 1}, result);
    EXPECT_EQ(result.map<int>()[0], 5);

    // The device's own form of it
    const auto clGetProgramInfo = reinterpret_cast<decltype(::clGetProgramInfo)*>(
        library_function("libOpenCL.so.1", "clGetProgramInfo"));
    const cl_program program = opencl_program(device, "own", "-D FIRST=5");
    size_t size;
    ASSERT_EQ(clGetProgramInfo(program, CL_PROGRAM_BINARY_SIZES, sizeof size, &size, nullptr), 0);
    std::string binary(size, '\0');
    char* bytes = binary.data();
    ASSERT_EQ(clGetProgramInfo(program, CL_PROGRAM_BINARIES, sizeof bytes, &bytes, nullptr), 0);
    std::ofstream(folder.path() / "own.clbin", std::ios::binary) << binary;
    device.program_kind = ProgramKind::binary;
    result.map<int>()[0] = 0;
    ko_qv_opencl_kernel(device, "own", "count").run({1, 1}, result);
    EXPECT_EQ(result.map<int>()[0], 5);
}
}
