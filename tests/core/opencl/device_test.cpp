#include "core/opencl/device.h"

#include <gtest/gtest.h>

#include <thread>

#include "pipelines/still/hdr.h"
#include "scenes/room.h"
#include "scenes/system_folder.h"
#include "tests/support/opencl_calls.h"

namespace {
TEST(OpenclDevice, TheVendorsGpuIsPreferred) {
    constexpr cl_device_type cpu = CL_DEVICE_TYPE_CPU, gpu = CL_DEVICE_TYPE_GPU;
    struct Found {
        int platform;
        const char* name;
        cl_device_type type;
    };
    const struct {
        const char* what;
        std::vector<Found> devices;
        int chosen;
    } cases[] = {
        {"none", {}, -1},
        {"a processor alone", {{1, "Any", cpu}}, 0},
        {"a GPU after a processor", {{1, "Any", cpu}, {2, "Other", gpu}, {2, "Other", gpu}}, 1},
        {"the vendor's after another GPU", {{1, "Any", gpu}, {2, "Tavix OpenCL", gpu}}, 1},
        {"two platforms of the vendor", {{1, "Tavix", gpu}, {2, "Tavix", gpu}, {2, "Tavix", gpu}}, 1},
        {"the vendor's processor after a GPU", {{1, "Any", gpu}, {2, "Tavix", cpu}}, 0},
        {"names are matched by letter", {{1, "Any", gpu}, {2, "TAVIX", gpu}}, 0},
    };
    for (const auto& c : cases) {
        std::vector<OpenclDevice> devices;
        for (const Found& d : c.devices)
            devices.push_back({reinterpret_cast<cl_platform_id>(d.platform), d.name, nullptr, d.type});
        const OpenclDevice* const chosen = choose_device(devices);
        EXPECT_EQ(chosen ? chosen - devices.data() : -1, c.chosen) << c.what;
    }
}

TEST(OpenclDevice, IsFoundAfterAPlatformThatHasNone) {
    static decltype(::clGetPlatformIDs)* platforms;
    static decltype(::clGetDeviceIDs)* devices;
    static int calls;
    calls = 0;
    const ReplacedCall<decltype(clGetPlatformIDs)> twice(
        &OpenclFunctions::clGetPlatformIDs, [](cl_uint count, cl_platform_id* ids, cl_uint* all) -> cl_int {
            if (all) *all = 2;
            for (cl_uint i = 0; i < count; ++i) platforms(1, &ids[i], nullptr);
            return CL_SUCCESS;
        });
    const ReplacedCall<decltype(clGetDeviceIDs)> not_at_first(
        &OpenclFunctions::clGetDeviceIDs,
        [](cl_platform_id platform, cl_device_type type, cl_uint most, cl_device_id* ids, cl_uint* count) {
            return calls++ ? devices(platform, type, most, ids, count) : CL_DEVICE_NOT_FOUND;
        });
    platforms = twice.original, devices = not_at_first.original;
    ko_qv_context context{};
    EXPECT_TRUE(opencl_device(context));
}

TEST(OpenclDevice, ThreadsShareOne) {
    ko_qv_context context{};
    ko_qv_opencl_handler* seen[8];
    {
        std::vector<std::jthread> threads;
        for (auto& device : seen) threads.emplace_back([&] { device = opencl_device(context); });
    }
    ASSERT_TRUE(seen[0]);
    for (const auto* device : seen) EXPECT_EQ(device, seen[0]);
}

TEST(OpenclDevice, SeveralContextsOpenItAtOnce) {
    ko_qv_context contexts[8]{};
    std::vector<std::jthread> threads;
    for (ko_qv_context& context : contexts)
        threads.emplace_back([&] {
            ko_qv_opencl_handler* const device = opencl_device(context);
            ASSERT_TRUE(device);
            print_opencl_device_info(*device);
        });
}

TEST(OpenclDevice, IsDescribedInTheLog) {
    const SystemFolder folder("log_dest=0\nprint_level=off\nprint_module_name=off\n");
    ko_qv_context* context;
    ko_qv_init(&context, nullptr, nullptr, nullptr);
    print_opencl_device_info(*opencl_device(*context));
    ko_qv_uninit(context);
    const std::string log = folder.read("qv.log");
    EXPECT_EQ(std::count(log.begin(), log.end(), '\n'), 26) << log;
    const std::string units =
        "Max compute units: " + std::to_string(std::thread::hardware_concurrency()) + "\n";
    EXPECT_NE(log.find(units), std::string::npos) << log;
}

// The system looks for libraries and drivers once a process, so each case has its own.
TEST(OpenclDevice, HdrComposesWithoutOne) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const SystemFolder folder("log_dest=0\n");
    std::ofstream(folder.path() / "libOpenCL.so.1") << "not a library";
    const auto compose_and_ask = [&] {
        ko_qv_context* context;
        ko_qv_init(&context, nullptr, nullptr, nullptr);
        const Homography still = camera_motion(320, 240, 0, 0);
        const Burst burst = bracket(Room(320, 240, 3), still, still, 0, 1);
        const ko_qv_hdr_runtime_config config{};
        ko_qv_hdr* hdr;
        const bool composed = !ko_qv_hdr_init(&hdr, context, 320, 240, nullptr, KO_QV_TARGET_CPU) &&
                              !ko_qv_hdr_compose(hdr, burst.out, burst.out_postview, burst.frames.data(),
                                                 burst.postviews.data(), 3, &config) &&
                              !ko_qv_hdr_uninit(hdr);
        const bool found = opencl_device(*context);
        ko_qv_uninit(context);
        fputs(folder.read("qv.log").c_str(), stderr);
        std::filesystem::remove_all(folder.path());   // `exit` doesn't
        exit(!composed || found);
    };
    const struct {
        const char *variable, *reason;
    } cases[] = {
        {"LD_LIBRARY_PATH", "libOpenCL.so.1: .*OpenCL Handler initialization error!"},
        {"OCL_ICD_VENDORS", "There is no appropriate platform.*OpenCL Handler initialization error!"},
    };
    for (const auto& [variable, reason] : cases) {
        setenv(variable, folder.path().c_str(), 1);
        EXPECT_EXIT(compose_and_ask(), testing::ExitedWithCode(0), reason);
        unsetenv(variable);
    }
}
}
