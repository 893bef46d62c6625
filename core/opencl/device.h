// The OpenCL device that all engines of a context share.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "core/context.h"
#include "core/opencl/functions.h"

using OpenclProgram = OpenclOwner<cl_program, &OpenclFunctions::clReleaseProgram>;

// Work is queued, and done in that order.
struct ko_qv_opencl_handler {
    explicit ko_qv_opencl_handler(bool profiling);

    void finish();            // waits for all of it
    void finish_if_timed();   // Steps are queued, which takes no time: where they are timed, they end here.

    cl_platform_id platform;
    cl_device_id device;
    OpenclOwner<cl_context, &OpenclFunctions::clReleaseContext> context;
    OpenclOwner<cl_command_queue, &OpenclFunctions::clReleaseCommandQueue> queue;

    struct ProfiledRun {
        OpenclOwner<cl_event, &OpenclFunctions::clReleaseEvent> event;
        std::shared_ptr<struct KernelTimes> times;
    };
    const bool profiling;
    std::mutex profiled;
    std::vector<ProfiledRun> runs;   // since the last wait

    int samples_at_once;   // that a work item computes: 64 on a processor, 1 on a GPU

    std::mutex building;
    std::map<std::string, OpenclProgram> programs;
};

void print_opencl_device_info(const ko_qv_opencl_handler& device);   // to the log

// Opened by the first call that finds one. Null where there is none; the log tells why.
ko_qv_opencl_handler* opencl_device(ko_qv_context& context);

struct OpenclDevice {
    cl_platform_id platform;
    std::string platform_name;
    cl_device_id id;
    cl_device_type type;
};
// The first GPU of the vendor's last platform, else the first GPU, else the first device; null if there is
// none.
const OpenclDevice* choose_device(const std::vector<OpenclDevice>& devices);
