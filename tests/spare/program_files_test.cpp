#include "spare/program_files.h"

#include <gtest/gtest.h>

#include "core/error.h"
#include "core/opencl/kernel.h"
#include "platform/system.h"
#include "scenes/system_folder.h"

TEST(OpenclProgramFile, IsSourceOrTheDevicesOwnForm) {
    const SystemFolder folder;
    ko_qv_context context{};
    ko_qv_opencl_handler& device = *opencl_device(context);
    const DeviceMemory result(device, sizeof(int));
    const auto run = [&](const OpenclProgram& program) {
        result.map<int>()[0] = 0;
        ko_qv_opencl_kernel(device, program.get(), "count", "count").run({1, 1}, result);
        return result.map<int>()[0];
    };
    EXPECT_THROW(program_from_file(device, "own", ProgramFile::source), Error);
    std::ofstream(folder.path() / "own.cl") << "kernel void count(global int* to) { to[0] = FIRST; }";
    const OpenclProgram program = program_from_file(device, "own", ProgramFile::source, "-D FIRST=5");
    EXPECT_EQ(run(program), 5);

    const auto clGetProgramInfo = reinterpret_cast<decltype(::clGetProgramInfo)*>(
        library_function("libOpenCL.so.1", "clGetProgramInfo"));
    size_t size;
    ASSERT_EQ(clGetProgramInfo(program.get(), CL_PROGRAM_BINARY_SIZES, sizeof size, &size, nullptr), 0);
    std::string binary(size, '\0');
    char* bytes = binary.data();
    ASSERT_EQ(clGetProgramInfo(program.get(), CL_PROGRAM_BINARIES, sizeof bytes, &bytes, nullptr), 0);
    std::ofstream(folder.path() / "own.clbin", std::ios::binary) << binary;
    EXPECT_EQ(run(program_from_file(device, "own", ProgramFile::binary)), 5);
}
