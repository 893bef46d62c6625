#include "core/opencl/device.h"

#include "core/error.h"
#include "core/log.h"
#include "core/timer.h"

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

ko_qv_opencl_handler::ko_qv_opencl_handler() {
    const std::vector<OpenclDevice> devices = all_devices();
    const OpenclDevice* const chosen = choose_device(devices);
    if (!chosen) throw Error(KO_QV_ERR_GENERAL, "There is no appropriate platform");
    device = chosen->id;
    const cl_context_properties properties[] = {CL_CONTEXT_PLATFORM,
                                                reinterpret_cast<cl_context_properties>(chosen->platform), 0};
    context.reset(opencl().clCreateContext(properties, 1, &device, nullptr, nullptr));
    queue.reset(opencl().clCreateCommandQueue(context.get(), device, 0));

    cl_device_fp_config doubles;
    opencl().clGetDeviceInfo(device, CL_DEVICE_DOUBLE_FP_CONFIG, sizeof doubles, &doubles, nullptr);
    double_precision = doubles;
    samples_at_once = chosen->type & CL_DEVICE_TYPE_GPU ? 1 : 64;
}

void ko_qv_opencl_handler::finish() { opencl().clFinish(queue.get()); }

ko_qv_opencl_handler* opencl_device(ko_qv_context& context) {
    std::call_once(context.opencl_asked_for, [&] {
        const StepTimer timer("ko_qv_opencl_init");
        guarded("KO_QV_OPENCL_UTILS", [&] { context.opencl = std::make_shared<ko_qv_opencl_handler>(); });
        if (!context.opencl) LOG_ERROR("KO_QV_LOGGER", "OpenCL Handler initialization error!");
    });
    return context.opencl.get();
}
