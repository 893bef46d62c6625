#include "core/opencl/device.h"

#include <cinttypes>

#include "core/configuration.h"
#include "core/error.h"
#include "core/log.h"
#include "core/opencl/kernel.h"
#include "core/timer.h"

static constexpr char tag[] = "KO_QV_OPENCL_UTILS";

static std::vector<OpenclDevice> all_devices() {
    cl_uint count = 0;
    opencl().clGetPlatformIDs.function(0, nullptr, &count);   // fails where no driver is installed
    std::vector<cl_platform_id> platforms(count);
    if (count) opencl().clGetPlatformIDs(count, platforms.data(), nullptr);

    std::vector<OpenclDevice> devices;
    for (const cl_platform_id platform : platforms) {
        char name[256] = "";
        opencl().clGetPlatformInfo(platform, CL_PLATFORM_NAME, sizeof name, name, nullptr);
        cl_device_id ids[16];
        if (opencl().clGetDeviceIDs.function(platform, CL_DEVICE_TYPE_ALL, std::size(ids), ids, &count))
            continue;
        for (cl_uint i = 0; i < std::min<cl_uint>(count, std::size(ids)); ++i) {
            cl_device_type type;
            opencl().clGetDeviceInfo(ids[i], CL_DEVICE_TYPE, sizeof type, &type, nullptr);
            devices.push_back({platform, name, ids[i], type});
        }
    }
    return devices;
}

const OpenclDevice* choose_device(const std::vector<OpenclDevice>& devices) {
    const auto rank = [](const OpenclDevice& device) {
        if (!(device.type & CL_DEVICE_TYPE_GPU)) return 0;
        return device.platform_name.find("Tavix") == std::string::npos ? 1 : 2;
    };
    const OpenclDevice* chosen = nullptr;
    for (const OpenclDevice& device : devices)
        if (!chosen || rank(device) > rank(*chosen) ||
            (rank(device) == 2 && device.platform != chosen->platform))
            chosen = &device;
    return chosen;
}

ko_qv_opencl_handler::ko_qv_opencl_handler(bool profiling) : profiling(profiling) {
    const std::vector<OpenclDevice> devices = all_devices();
    const OpenclDevice* const chosen = choose_device(devices);
    if (!chosen) throw Error(KO_QV_ERR_GENERAL, "There is no appropriate platform");
    platform = chosen->platform;
    device = chosen->id;
    const cl_context_properties properties[] = {CL_CONTEXT_PLATFORM,
                                                reinterpret_cast<cl_context_properties>(platform), 0};
    context.reset(opencl().clCreateContext(properties, 1, &device, nullptr, nullptr));
    queue.reset(
        opencl().clCreateCommandQueue(context.get(), device, profiling ? CL_QUEUE_PROFILING_ENABLE : 0));
    samples_at_once = chosen->type & CL_DEVICE_TYPE_GPU ? 1 : 64;
}

static double milliseconds(cl_event run) {
    cl_ulong start = 0, end = 0;
    opencl().clGetEventProfilingInfo.function(run, CL_PROFILING_COMMAND_START, sizeof start, &start, nullptr);
    opencl().clGetEventProfilingInfo.function(run, CL_PROFILING_COMMAND_END, sizeof end, &end, nullptr);
    return (end - start) / 1e6;
}

void ko_qv_opencl_handler::finish() {
    std::vector<ProfiledRun> ended;   // not those that other threads queue meanwhile
    {
        const std::lock_guard lock(profiled);
        ended.swap(runs);
    }
    opencl().clFinish(queue.get());
    const std::lock_guard lock(profiled);
    for (const ProfiledRun& run : ended) run.times->add(milliseconds(run.event.get()));
}

void ko_qv_opencl_handler::finish_if_timed() {
    if (ko_qv_log_timestamp_enabled()) finish();
}

void print_opencl_device_info(const ko_qv_opencl_handler& device) {
    char platform_name[256] = "";
    opencl().clGetPlatformInfo(device.platform, CL_PLATFORM_NAME, sizeof platform_name, platform_name,
                               nullptr);
    LOG_INFO(tag, "Selected platform name: %s", platform_name);

    enum Kind { text, number, sizes };
    constexpr struct {
        const char* name;
        cl_device_info property;
        Kind kind = number;
    } properties[] = {
        {"Device", CL_DEVICE_NAME, text},
        {"Vendor", CL_DEVICE_VENDOR, text},
        {"Hardware version", CL_DEVICE_VERSION, text},
        {"Software version", CL_DRIVER_VERSION, text},
        {"OpenCL C version", CL_DEVICE_OPENCL_C_VERSION, text},
        {"Max compute units", CL_DEVICE_MAX_COMPUTE_UNITS},
        {"Max work group size", CL_DEVICE_MAX_WORK_GROUP_SIZE},
        {"Max work item dimensions", CL_DEVICE_MAX_WORK_ITEM_DIMENSIONS},
        {"Max work item  sizes", CL_DEVICE_MAX_WORK_ITEM_SIZES, sizes},
        {"Preferred vector width char", CL_DEVICE_PREFERRED_VECTOR_WIDTH_CHAR},
        {"Preferred vector width short", CL_DEVICE_PREFERRED_VECTOR_WIDTH_SHORT},
        {"Preferred vector width int", CL_DEVICE_PREFERRED_VECTOR_WIDTH_INT},
        {"Preferred vector width long", CL_DEVICE_PREFERRED_VECTOR_WIDTH_LONG},
        {"Preferred vector width float", CL_DEVICE_PREFERRED_VECTOR_WIDTH_FLOAT},
        {"Preferred vector width double", CL_DEVICE_PREFERRED_VECTOR_WIDTH_DOUBLE},
        {"Max clock frequency", CL_DEVICE_MAX_CLOCK_FREQUENCY},
        {"Max mem alloc size", CL_DEVICE_MAX_MEM_ALLOC_SIZE},
        {"Global mem cachline size", CL_DEVICE_GLOBAL_MEM_CACHELINE_SIZE},
        {"Image pitch alignment", 0x104A},
        {"Image base address alignment", 0x104B},
        {"Global mem cache size", CL_DEVICE_GLOBAL_MEM_CACHE_SIZE},
        {"Global mem size", CL_DEVICE_GLOBAL_MEM_SIZE},
        {"Max constant buffer size", CL_DEVICE_MAX_CONSTANT_BUFFER_SIZE},
        {"Local mem size", CL_DEVICE_LOCAL_MEM_SIZE},
        {"Mem base addr align", CL_DEVICE_MEM_BASE_ADDR_ALIGN},
    };
    for (const auto& [name, property, kind] : properties) {
        union {   // Numbers have 32 or 64 bits, and what a device doesn't know stays 0.
            char text[1024];
            uint64_t number;
            size_t sizes[128];
        } value{};
        opencl().clGetDeviceInfo.function(device.device, property, sizeof value, &value, nullptr);
        if (kind == text)
            LOG_INFO(tag, "%s: %s", name, value.text);
        else if (kind == number)
            LOG_INFO(tag, "%s: %" PRIu64, name, value.number);
        else
            LOG_INFO(tag, "%s %zu x %zu x %zu", name, value.sizes[0], value.sizes[1], value.sizes[2]);
    }
}

ko_qv_opencl_handler* opencl_device(ko_qv_context& context) {
    // In a child process, the lock below may never open.
    if (guarded(tag, require_opencl)) return nullptr;
    static std::mutex opening;   // PoCL crashes where two threads start it at once
    const std::lock_guard one_at_a_time(opening);
    if (!context.opencl) {
        const StepTimer timer("ko_qv_opencl_init");
        guarded(tag,
                [&] { context.opencl = std::make_shared<ko_qv_opencl_handler>(context.profile_kernels); });
        if (!context.opencl) LOG_ERROR("KO_QV_LOGGER", "OpenCL Handler initialization error!");
    }
    return context.opencl.get();
}
