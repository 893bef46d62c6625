#include "core/opencl/kernel.h"

#include <gtest/gtest.h>

#include "core/error.h"
#include "scenes/system_folder.h"
#include "tests/support/guarded_memory.h"
#include "tests/support/opencl_calls.h"

namespace {
struct OpenclKernel : testing::Test {
    ko_qv_context context{};
    ko_qv_opencl_handler& device = *opencl_device(context);
};

// Host memory at every even address, up to an unreadable page
TEST_F(OpenclKernel, KernelsWorkOnHostMemory) {
    GuardedMemory from(4096), to(4096);
    for (const int samples_at_once : {64, 1}) {
        device.samples_at_once = samples_at_once;
        ko_qv_opencl_kernel halve(device, "tests/core/opencl/kernels", "halve");
        for (int width = 1; width <= 130; ++width) {
            const ZelSize size{width, 2};
            const int stride = 2 * width + 6, distance = width % 64 * 2;
            const auto source = from.plane_at_end<uint16_t>(size, stride, 0);
            const auto result = to.plane_at_end<uint16_t>(size, stride, distance);
            for (uint16_t* sample = source.data; sample < static_cast<void*>(from.end()); ++sample)
                *sample = 2 * width;
            memset(to.begin(), 0xAB, 4096);
            {
                const DeviceImage<uint16_t> written(device, result);
                halve.run(size, DeviceImage<const uint16_t>(device, source), written);
                written.map();
            }
            auto* expected = reinterpret_cast<uint16_t*>(to.begin());
            for (; expected < result.data; ++expected) ASSERT_EQ(*expected, 0xABAB) << width;
            for (int y = 0; y < 2; ++y)
                for (int x = 0; x < stride / 2; ++x) {
                    const uint16_t* const at = result.row(y) + x;
                    if (at >= static_cast<void*>(to.end())) break;
                    ASSERT_EQ(*at, x < width ? width : 0xABAB) << width << " at " << x << ", " << y;
                }
        }
    }
}

// GPUs can use a frame in place, but hardly its chroma alone.
TEST_F(OpenclKernel, PlanesShareABufferWhereTheyAreOneBlock) {
    const struct {
        const char* name;
        int luma, chroma;   // where they begin in memory
        bool is_shared;
    } cases[] = {{"a frame", 0, 80, true}, {"with a gap", 0, 82, false}, {"chroma first", 40, 0, false}};
    ko_qv_opencl_kernel halve(device, "tests/core/opencl/kernels", "halve");
    for (const auto& [name, luma, chroma, is_shared] : cases) {
        std::vector<uint16_t> samples(130, 8), expected = samples;
        const Nv12<uint16_t> host{{&samples[luma], 6, 4, 40}, {&samples[chroma], 6, 2, 40}};
        {
            const DeviceNv12<uint16_t> frame(device, host);
            EXPECT_EQ(frame.luma.memory().get() == frame.chroma.memory().get(), is_shared) << name;
            halve.run({6, 2}, frame.chroma, frame.chroma);
            EXPECT_EQ(frame.chroma.map().data, host.chroma.data) << name;
        }
        for (int i = 0; i < 12; ++i) expected[chroma + i / 6 * 20 + i % 6] = 4;
        EXPECT_EQ(samples, expected) << name;
    }
}

TEST_F(OpenclKernel, GroupsAreAsSmallAsTheKernelNeeds) {
    const SmallGroups limit;
    device.samples_at_once = 1;
    ko_qv_opencl_kernel halve(device, "tests/core/opencl/kernels", "halve");
    std::vector<uint16_t> samples(100, 8);
    const DeviceImage<uint16_t> image(device, Plane<uint16_t>{samples.data(), 100, 1, 200});
    halve.run({100, 1}, image, image);
    EXPECT_EQ(std::count(image.map().data, image.map().data + 100, 4), 100);
}

TEST_F(OpenclKernel, ObjectsGoWithTheirOwners) {
    ko_qv_opencl_kernel halve(device, "tests/core/opencl/kernels", "halve");
    const cl_uint before = references_to(device.context.get());
    for (int i = 0; i < 500; ++i) {
        std::vector<uint16_t> samples(64, 2);
        const DeviceImage<uint16_t> image(device, Plane<uint16_t>{samples.data(), 64, 1, 128});
        if (i % 2) {
            halve.run({64, 1}, DeviceMemory::copy_of(device, samples.data(), 128), image.plane(), image);
            ASSERT_EQ(image.map().row(0)[63], 1);
        } else {
            EXPECT_THROW(halve.run({64, 1}, image), Error);         // an argument is missing,
            EXPECT_THROW(halve.run({64, 1}, image, 0, 0), Error);   // or of the wrong kind
            EXPECT_THROW(ko_qv_opencl_kernel(device, "tests/core/opencl/kernels", "unknown"), Error);
        }
    }
    EXPECT_EQ(references_to(device.context.get()), before);
}

// The device is full then: what there is of them would only be in the way.
TEST_F(OpenclKernel, PicturesAreKeptTogetherOrNotAtAll) {
    static decltype(::clCreateBuffer)* create;
    static int left;
    const ReplacedCall<decltype(clCreateBuffer)> full{
        &OpenclFunctions::clCreateBuffer,
        [](cl_context context, cl_mem_flags flags, size_t bytes, void* host, cl_int* code) -> cl_mem {
            if (left--) return create(context, flags, bytes, host, code);
            return *code = CL_MEM_OBJECT_ALLOCATION_FAILURE, nullptr;
        }};
    create = full.original;
    left = 2;
    const cl_uint before = references_to(device.context.get());
    KeptPictures<DeviceImage<uint8_t>, 4> pictures;
    EXPECT_THROW(pictures.of_size(device, {64, 1}), Error);
    EXPECT_EQ(references_to(device.context.get()), before);
}

TEST(OpenclProfile, RunsAreTimed) {
    const SystemFolder folder("log_dest=0\nocl_kernel_profile=on\n");
    ko_qv_context* context;
    ko_qv_init(&context, nullptr, nullptr, nullptr);
    {
        ko_qv_opencl_handler& device = *opencl_device(*context);
        ko_qv_opencl_kernel halve(device, "tests/core/opencl/kernels", "halve");
        const DeviceImage<uint16_t> image(device, {64, 1});
        for (int i = 0; i < 3; ++i) halve.run({64, 1}, image, image);
        device.finish();
    }
    ko_qv_uninit(context);
    const std::string log = folder.read("qv.log"), start = "[I][KO_QV_OPENCL_UTILS::] Kernel ";
    for (const char* line : {"iteration 1 execution", "iteration 2 execution", "iteration 3 execution",
                             "first running", "average running", "total execution"}) {
        const size_t at = log.find(start + line + " time: ");
        ASSERT_NE(at, std::string::npos) << line << '\n' << log;
        EXPECT_GT(atof(log.c_str() + log.find("time: ", at) + 6), 0) << log;
        EXPECT_EQ(log.find(" [ms] (tests/core/opencl/kernels: halve)\n", at) + 1, log.find("[ms]", at))
            << log;
    }
}

TEST(OpenclProfile, TheFirstRunIsNoPartOfTheAverage) {
    const SystemFolder folder("log_dest=0\nprint_level=off\nprint_module_name=off\n");
    ko_qv_context* context;
    ko_qv_init(&context, nullptr, nullptr, nullptr);
    {
        KernelTimes times{"any"};
        for (double milliseconds : {2, 1, 3}) times.add(milliseconds);
    }
    ko_qv_uninit(context);
    EXPECT_NE(folder.read("qv.log").find("Kernel first running time: 2.000000 [ms] (any)\n"
                                         "Kernel average running time: 2.000000 [ms] (any)\n"
                                         "Kernel total execution time: 6.000000 [ms] (any)\n"),
              std::string::npos);
}
}
