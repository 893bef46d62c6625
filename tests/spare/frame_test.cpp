#include "spare/frame.h"

#include <gtest/gtest.h>

#include <cstring>

#include "core/context.h"

TEST(Frame, HostBuffersKeepAStrideThatHoldsTheirRows) {
    const struct {
        int width, height, stride, format, expected_stride, size;
    } cases[] = {{640, 480, 0, 0, 640, 460800},
                 {640, 480, 0, 1, 640, 460800},
                 {640, 480, 0, 13, 2560, 1228800},
                 {100, 10, 0, 3, 128, 1280},
                 {640, 480, 704, 1, 704, 506880}};
    for (const auto& c : cases) {
        ko_qv_host_buffer* const buffer = ko_qv_alloc_host_buffer(c.width, c.height, c.stride, c.format);
        ASSERT_TRUE(buffer);
        EXPECT_EQ(buffer->stride, c.expected_stride);
        EXPECT_EQ(buffer->size, c.size);
        memset(buffer->data, 1, buffer->size);
        ko_qv_free_host_buffer(buffer);
    }
    EXPECT_EQ(ko_qv_alloc_host_buffer(640, 480, 700, ko_qv_host_buffer_format_rgba32), nullptr);
    EXPECT_EQ(ko_qv_alloc_host_buffer(640, 480, 0, 15), nullptr);
    ko_qv_host_buffer* const full = ko_qv_alloc_host_buffer(10, 10, 12, ko_qv_host_buffer_format_yuv444);
    memset(full->data, 100, full->size);
    ko_qv_host_buffer* const colours = ko_qv_convert_host_buffer(full, ko_qv_host_buffer_format_rgba32);
    ko_qv_host_buffer* const planar = ko_qv_convert_host_buffer(full, ko_qv_host_buffer_format_yuv420);
    ASSERT_TRUE(colours && planar);
    EXPECT_EQ(colours->stride, 64);   // the source's doesn't hold its rows
    EXPECT_EQ(planar->stride, 12);
    EXPECT_EQ(ko_qv_convert_host_buffer(full, ko_qv_host_buffer_format_raw16), nullptr);
    for (ko_qv_host_buffer* buffer : {full, colours, planar}) ko_qv_free_host_buffer(buffer);
}

TEST(Frame, RecordsDescribeMemoryThatIsLargeEnough) {
    ko_frame* const nv12 = ko_alloc_frame(640, 480, ko_frame_format_nv12);
    EXPECT_TRUE(ko_frame_init_header(*nv12, 640, 720, ko_frame_format_y8));
    EXPECT_TRUE(ko_frame_init_header(*nv12, 640, 480, ko_frame_format_nv12));
    EXPECT_FALSE(ko_frame_init_header(*nv12, 640, 480, ko_frame_format_yuv420));   // asks for 960 rows
    EXPECT_FALSE(ko_frame_init_header(*nv12, 640, 480, ko_frame_format_yuv444));
    EXPECT_TRUE(ko_frame_alloc_container(640, 480, 0, nv12->data, nv12->size, ko_frame_format_yuv420));
    EXPECT_FALSE(ko_frame_alloc_container(640, 480, 0, nv12->data, nv12->size - 1, ko_frame_format_yuv420));
    EXPECT_FALSE(ko_frame_alloc_container(640, 480, 0, nv12->data, nv12->size, ko_frame_format_yuv444));
    EXPECT_EQ(ko_frame_alloc_container(641, 480, 0, nullptr, 0, ko_frame_format_yuv420)->stride, 704);
    EXPECT_EQ(ko_frame_alloc_container(643, 480, 0, nullptr, 0, ko_frame_format_yuv420)->stride, 704);
    ko_free_frame(nv12);
}

TEST(Frame, HostBuffersDescribeFramesInPlace) {
    for (int format = 0; format < 11; ++format) {
        ko_frame* const frame = ko_alloc_frame(10, 6, format);
        const std::optional<ko_qv_host_buffer> buffer = ko_qv_convert_ko_frame_to_host_buffer(*frame);
        ASSERT_TRUE(buffer);
        const View<uint8_t> original = view_of(*frame), described = view_of(*buffer);
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(described.planes[i].data, original.planes[i].data) << format;
            EXPECT_EQ(described.planes[i].width, original.planes[i].width) << format;
        }
        EXPECT_EQ(ko_qv_convert_host_buffer_to_ko_frame(*buffer)->format, format);
        ko_free_frame(frame);
    }
    EXPECT_FALSE(ko_qv_convert_ko_frame_to_host_buffer({nullptr, 0, 8, 8, 11, 64, 0}));
    EXPECT_FALSE(ko_qv_convert_host_buffer_to_ko_frame(
        {nullptr, 8, 8, 0, 64, ko_qv_host_buffer_format_two_channels16}));
}

TEST(Frame, TheHostProvidesMemoryForTheImageProcessingUnit) {
    static uint32_t asked, returned;
    ko_qv_acceleration_api acceleration{};
    ko_qv_memory_callbacks memory = {[](void*, uint32_t size) { return asked = size, malloc(size); },
                                     [](void*, void* block, uint32_t size) { returned = size, free(block); }};
    const ko_qv_context context{&acceleration, &memory};
    ko_frame* const frame = ko_alloc_frame_ext(&context, 100, 10, ko_frame_format_nv12);
    ASSERT_TRUE(frame);
    EXPECT_EQ(asked, 128u * 15);
    EXPECT_EQ(frame->stride, 128);
    EXPECT_NO_THROW(nv12_view(*frame));
    ko_free_frame_ext(&context, frame);
    EXPECT_EQ(returned, asked);
    EXPECT_EQ(ko_alloc_frame_ext(&context, 100, 10, ko_frame_format_yuv444), nullptr);
    EXPECT_EQ(ko_alloc_frame_ext(nullptr, 100, 10, ko_frame_format_nv12), nullptr);
}
