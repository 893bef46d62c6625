#include "core/opencl/program.h"

#include <strings.h>

#include "core/error.h"
#include "core/log.h"

extern "C" [[gnu::weak]] const ko_qv_opencl_source ko_qv_opencl_sources[];   // null if the host has none

static const char* source_of(const std::string& name) {
    for (const ko_qv_opencl_source* source : {ko_qv_opencl_sources, library_programs})
        for (; source && source->name; ++source)
            if (!strcasecmp(source->name, name.c_str())) return source->text;
    throw Error(KO_QV_ERR_GENERAL, ("There is no OpenCL program " + name).c_str());
}

// Where quotients may be off in their last bits, the device says so here.
static std::string option_for_quotients(cl_device_id device) {
    cl_device_fp_config offered;
    opencl().clGetDeviceInfo(device, CL_DEVICE_SINGLE_FP_CONFIG, sizeof offered, &offered, nullptr);
    return offered & CL_FP_CORRECTLY_ROUNDED_DIVIDE_SQRT ? " -cl-fp32-correctly-rounded-divide-sqrt" : "";
}

static std::string build_log(cl_program program, cl_device_id device) {
    size_t size;
    opencl().clGetProgramBuildInfo(program, device, CL_PROGRAM_BUILD_LOG, size_t{0}, nullptr, &size);
    std::string text(size, '\0');
    opencl().clGetProgramBuildInfo(program, device, CL_PROGRAM_BUILD_LOG, size, text.data(), nullptr);
    return text;
}

cl_program opencl_program(ko_qv_opencl_handler& device, const std::string& name, const std::string& options) {
    const std::string all_options = "-cl-std=CL1.2" + option_for_quotients(device.device) +
                                    " -D samples_at_once=" + std::to_string(device.samples_at_once) +
                                    " -D Real=" + (device.double_precision ? "double " : "float ") + options;
    const std::lock_guard one_at_a_time(device.building);
    auto& built = device.programs[name + " " + all_options];
    if (built) return built.get();

    // Products and sums that a compiler joins are rounded once, on the processor twice.
    const char* const texts[] = {"#pragma OPENCL FP_CONTRACT OFF\n#line 1\n", source_of(name)};
    OpenclOwner<cl_program, &OpenclFunctions::clReleaseProgram> program(opencl().clCreateProgramWithSource(
        device.context.get(), 2, const_cast<const char**>(texts), nullptr));
    const cl_int failure = opencl().clBuildProgram.function(program.get(), 1, &device.device,
                                                            all_options.c_str(), nullptr, nullptr);
    if (failure) {
        LOG_ERROR("KO_QV_OPENCL_UTILS", "Failed to build OpenCL kernel.\nBuild log:%s",
                  build_log(program.get(), device.device).c_str());
        throw Error(KO_QV_ERR_GENERAL, "Failed to build OpenCL program");
    }
    built = std::move(program);
    return built.get();
}
