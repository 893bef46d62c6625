#include "core/context.h"

#include <gtest/gtest.h>

#include "core/configuration.h"
#include "core/error.h"
#include "core/frame.h"
#include "core/log.h"
#include "core/memory.h"
#include "core/timer.h"
#include "platform/system.h"
#include "scenes/system_folder.h"

TEST(Context, HostMemoryTakesBothFunctions) {
    static int allocated, freed;
    allocated = freed = 0;
    ko_qv_acceleration_api acceleration{};
    ko_qv_memory_callbacks memory = {[](void*, uint32_t size) { return ++allocated, malloc(size); },
                                     [](void*, void* block, uint32_t) { ++freed, free(block); }};
    const ko_qv_context context{&acceleration, &memory};
    ko_qv_mem_free(&context, ko_qv_mem_alloc(&context, 100), 100);
    EXPECT_EQ(allocated, 1);
    EXPECT_EQ(freed, 1);
    memory.free = nullptr;
    void* const own = ko_qv_mem_alloc(&context, 100);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(own) % page_size(), 0u);
    ko_qv_mem_free(&context, own, 100);
    EXPECT_EQ(allocated, 1);
}

TEST(Context, WithoutAPlaceForItTheHostIsLeftAlone) {
    const SystemFolder folder;
    static int lines;
    lines = 0;
    ko_qv_env host{nullptr, [](const char*, void*) { ++lines; }, nullptr};
    ko_qv_init(nullptr, nullptr, &host, nullptr);
    EXPECT_EQ(lines, 2);
    LOG_ERROR("TAG", "later");
    EXPECT_EQ(lines, 2);
}

TEST(Context, StepsAndRunsAreTimed) {
    const SystemFolder folder("timestamp=on\nlog_dest=0\nprint_level=off\nprint_module_name=off\n");
    ko_qv_context* context;
    ko_qv_init(&context, nullptr, nullptr, nullptr);
    { const StepTimer timer("warping", 3); }
    HostEvents events;
    for (double run : {3, 1, 2}) events.add(run);
    events.print();
    HostEvents().print();   // of an engine that never ran
    const std::string log = folder.read("qv.log");
    ko_qv_uninit(context);
    EXPECT_NE(log.find("                       warping (03): 00000000 consumed "), std::string::npos) << log;
    EXPECT_NE(log.find("First running time: 3.000000 [ms]\nAverage running time: 2.000000 [ms]\n"
                       "Min running time: 1.000000 [ms]\nMax running time: 3.000000 [ms]\n"
                       "Running time sigma: 1.000000 [ms]\n"
                       "First running time: 0.000000 [ms]\nMin running time: 0.000000 [ms]\n"
                       "Max running time: 0.000000 [ms]\nRunning time sigma: 0.000000 [ms]\n"),
              std::string::npos)
        << log;
}

TEST(Context, WhatOneConfigurationSwitchesOnEndsWithIt) {
    const SystemFolder folder("timestamp=on\ndump=1\nprint_vhdr_compose=on\n");
    ko_qv_context* context;
    ko_qv_init(&context, nullptr, nullptr, nullptr);
    EXPECT_TRUE(ko_qv_log_timestamp_enabled() && ko_qv_log_get_dump_mask() &&
                ko_qv_log_vhdr_compose_enabled());
    ko_qv_uninit(context);
    EXPECT_FALSE(ko_qv_log_timestamp_enabled() || ko_qv_log_get_dump_mask() ||
                 ko_qv_log_vhdr_compose_enabled());
}

TEST(Context, AnHourOfVideoLogsFewLines) {
    const SystemFolder folder("log_dest=0\n");
    ko_qv_context* context;
    ko_qv_init(&context, nullptr, nullptr, nullptr);
    HostEvents events;
    for (int i = 0; i < 108000; ++i) events.add(33);
    events.print();
    ko_qv_uninit(context);
    const std::string log = folder.read("qv.log");
    EXPECT_LT(std::count(log.begin(), log.end(), '\n'), 1100);
}

// The sanitizers see products that don't fit.
TEST(Frame, SizesBeyondAllMemoryAreRefused) {
    uint8_t byte;
    for (const int format : {ko_frame_format_nv12, ko_frame_format_yuv420, ko_frame_format_yuv444})
        for (const int most : {INT32_MAX, INT32_MIN})
            EXPECT_THROW(view_of(ko_frame{&byte, 0, 64, most, format, most, 0}), Error) << format;
}

TEST(Frame, BlocksFollowTheFormat) {
    const struct {
        int width, height, format, stride, size;
    } cases[] = {
        {640, 480, ko_frame_format_nv12, 640, 460800},   {640, 480, ko_frame_format_yuv420, 640, 460800},
        {100, 10, ko_frame_format_nv12, 128, 1920},      {5, 3, ko_frame_format_nv12, 64, 288},
        {100, 10, ko_frame_format_rgba32, 448, 4480},    {100, 10, ko_frame_format_planar16, 256, 7680},
        {100, 10, ko_frame_format_yuv420_16, 256, 3840}, {100, 10, ko_frame_format_yuv444, 128, 3840},
    };
    for (const auto& c : cases) {
        ko_frame* const frame = ko_alloc_frame(c.width, c.height, c.format);
        ASSERT_TRUE(frame);
        EXPECT_EQ(frame->stride, c.stride) << c.format;
        EXPECT_EQ(frame->size, c.size) << c.format;
        memset(frame->data, 1, frame->size);
        ko_free_frame(frame);
    }
    for (int format : {-1, 11}) EXPECT_EQ(ko_alloc_frame(8, 8, format), nullptr);
    EXPECT_EQ(ko_alloc_frame(1, 8, ko_frame_format_yuv420), nullptr);
    EXPECT_EQ(ko_alloc_frame(70000, 70000, ko_frame_format_y8), nullptr);
    EXPECT_EQ(ko_alloc_frame(INT32_MAX, INT32_MAX, ko_frame_format_rgba32), nullptr);
}
