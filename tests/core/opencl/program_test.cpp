#include "core/opencl/program.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/error.h"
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
}
