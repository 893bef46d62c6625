#include "spare/mem_object.h"

#include <gtest/gtest.h>

#include "core/error.h"
#include "core/log.h"
#include "core/opencl/kernel.h"
#include "scenes/system_folder.h"

namespace {
constexpr int width = 5, height = 3, stride = 24;

struct OpenclMemObject : testing::Test {
    // Bytes from 1 on, also between the rows
    static ko_qv_mem_object picture(int format) {
        ko_qv_mem_object made(width, height, stride, format);
        for (int i = 0; i < stride * height; ++i) bytes_of(made)[i] = i + 1;
        return made;
    }
    static uint8_t* bytes_of(const ko_qv_mem_object& object) {
        return static_cast<uint8_t*>(object.host().data);
    }
    static void expect_doubled(const ko_qv_mem_object& object, int row_bytes, const char* what) {
        for (int i = 0; i < stride * height; ++i)
            ASSERT_EQ(bytes_of(object)[i], i % stride < row_bytes ? 2 * (i + 1) : i + 1)
                << what << " at " << i;
    }

    ko_qv_context context{};
    ko_qv_opencl_handler& device = *opencl_device(context);
    ko_qv_opencl_kernel twice{device, "tests/core/opencl/kernels", "twice"};
};

TEST_F(OpenclMemObject, ImagesGoUpAndComeBack) {
    const struct {
        const char* what;
        int format, pixel_bytes;
    } cases[] = {{"one channel", ko_qv_host_buffer_format_y8, 1},
                 {"one of 16 bits", ko_qv_host_buffer_format_raw16, 2},
                 {"four", ko_qv_host_buffer_format_rgba32, 4}};
    for (const auto& c : cases) {
        ko_qv_mem_object from = picture(c.format), to = picture(c.format);
        from.map(device, CL_MEM_OBJECT_IMAGE2D);
        to.map(device, CL_MEM_OBJECT_IMAGE2D);
        twice.run_groups({width, height}, 1, from.cl(), to.cl());
        to.download();
        expect_doubled(to, width * c.pixel_bytes, c.what);
    }
    EXPECT_THROW(picture(ko_qv_host_buffer_format_nv12).map(device, CL_MEM_OBJECT_IMAGE2D), Error);
}

// Devices that share the host's memory copy what ends within a cache line.
TEST_F(OpenclMemObject, BuffersReachToTheEndOfTheLastRow) {
    ko_qv_mem_object object = picture(ko_qv_host_buffer_format_y8);
    object.map(device, CL_MEM_OBJECT_BUFFER);
    EXPECT_EQ(object.cl().map<const uint8_t>(stride * height - 1, 1)[0], stride * height);
}

TEST(MemObject, WholePagesAndCacheLinesNeedNoCopy) {
    const ko_qv_mem_object whole(256, 16, 256, ko_qv_host_buffer_format_y8);
    EXPECT_TRUE(whole.is_zero_copy());
    ko_qv_host_buffer part = whole.host();
    part.size = 100;
    EXPECT_FALSE(ko_qv_mem_object(part).is_zero_copy());
    part = whole.host();
    part.data = static_cast<uint8_t*>(part.data) + 64;
    EXPECT_FALSE(ko_qv_mem_object(part).is_zero_copy());
}

TEST(MemObject, PicturesAreDumpedAsTheHostSeesThem) {
    const SystemFolder folder("log_dest=0\ndump=1\n");
    ko_qv_context* context;
    ko_qv_init(&context, nullptr, nullptr, nullptr);
    const ko_qv_mem_object object(3, 2, 0, ko_qv_host_buffer_format_y8);
    const ko_qv_host_buffer& host = object.host();
    for (int i = 0; i < 6; ++i) static_cast<char*>(host.data)[i / 3 * host.stride + i % 3] = 'A' + i;
    ko_qv_log_mem_object_host("in", {&object, &object});
    EXPECT_EQ(folder.read(("IMG_" + ko_qv_log_get_timestamp() + "_in_3x2_P400_02.yuv").c_str()), "ABCDEF");
    const ko_qv_mem_object empty(ko_qv_host_buffer{});
    EXPECT_NO_THROW(ko_qv_log_mem_object_host("empty", {&empty}));
    ko_qv_uninit(context);
}

// The kernel takes images, whatever the pictures are mapped as.
TEST_F(OpenclMemObject, KernelsGetTheKindThatTheyTake) {
    for (const cl_mem_object_type type : {0, CL_MEM_OBJECT_BUFFER, CL_MEM_OBJECT_IMAGE2D}) {
        ko_qv_mem_object from = picture(ko_qv_host_buffer_format_y8),
                         to = picture(ko_qv_host_buffer_format_y8);
        if (type) from.map(device, type), to.map(device, type);
        ko_qv_eng_arg_cl source(from, device, CL_MEM_OBJECT_IMAGE2D),
            destination(to, device, CL_MEM_OBJECT_IMAGE2D);
        EXPECT_EQ(destination.cl().get() == to.cl().get(), type == CL_MEM_OBJECT_IMAGE2D);
        twice.run_groups({width, height}, 1, source.cl(), destination.cl());
        destination.update_picture();
        EXPECT_EQ(to.type(), type);
        to.download();
        expect_doubled(to, width, "one plane");
    }
}
}
