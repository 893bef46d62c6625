#include "core/opencl/program.h"

#include <strings.h>

#include "core/error.h"
#include "core/log.h"

static constexpr char tag[] = "KO_QV_OPENCL_UTILS";

extern "C" [[gnu::weak]] const ko_qv_opencl_source ko_qv_opencl_sources[];   // null if the host has none

const char* find_program(const std::string& name, std::initializer_list<const ko_qv_opencl_source*> lists) {
    for (const ko_qv_opencl_source* source : lists)
        for (; source && source->name; ++source)
            if (!strcasecmp(source->name, name.c_str())) {
                LOG_DEBUG(tag, "Read OCL program from resource Kernel Name = %s", name.c_str());
                return source->text;
            }
    throw Error(KO_QV_ERR_GENERAL, ("Failed to FindResource " + name).c_str());
}

static std::string build_log(cl_program program, cl_device_id device) {
    size_t size;
    opencl().clGetProgramBuildInfo(program, device, CL_PROGRAM_BUILD_LOG, size_t{0}, nullptr, &size);
    std::string text(size, '\0');
    opencl().clGetProgramBuildInfo(program, device, CL_PROGRAM_BUILD_LOG, size, text.data(), nullptr);
    return text;
}

void build_program(const ko_qv_opencl_handler& device, cl_program program, const std::string& name,
                   const std::string& options) {
    if (!opencl().clBuildProgram.function(program, 1, &device.device, options.c_str(), nullptr, nullptr))
        return;
    LOG_ERROR(tag, "Failed to build OpenCL kernel.\nBuild log:%s", build_log(program, device.device).c_str());
    throw Error(KO_QV_ERR_GENERAL, ("Failed to build OpenCL program " + name).c_str());
}

OpenclProgram program_from_source(ko_qv_opencl_handler& device, const std::string& name, const char* text,
                                  const std::string& options) {
    // A product and a sum that the device joins are rounded once, on the processor twice.
    const char* texts[] = {"#pragma OPENCL FP_CONTRACT OFF\n#line 1\n", text};
    OpenclProgram program(opencl().clCreateProgramWithSource(device.context.get(), 2, texts, nullptr));
    build_program(
        device, program.get(), name,
        "-cl-std=CL1.2 -D samples_at_once=" + std::to_string(device.samples_at_once) + ' ' + options);
    return program;
}

cl_program opencl_program(ko_qv_opencl_handler& device, const std::string& name, const std::string& options) {
    const std::lock_guard one_at_a_time(device.building);
    OpenclProgram& built =
        device.programs[name + ' ' + std::to_string(device.samples_at_once) + ' ' + options];
    if (!built)
        built = program_from_source(device, name,
                                    find_program(name, {ko_qv_opencl_sources, library_programs}), options);
    return built.get();
}
