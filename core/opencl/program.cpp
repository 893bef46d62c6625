#include "core/opencl/program.h"

#include <strings.h>

#include <fstream>
#include <iterator>

#include "core/error.h"
#include "core/log.h"
#include "platform/system.h"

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

static std::string file(const std::string& name) {
    const std::string path = system_folder() + '/' + name;
    std::ifstream stream(path, std::ios::binary);
    if (!stream) throw Error(KO_QV_ERR_GENERAL, ("Could not open a file: " + name + "!").c_str());
    LOG_DEBUG(tag, "Read OCL program from file %s", path.c_str());
    return {std::istreambuf_iterator<char>(stream), {}};
}

static std::string build_log(cl_program program, cl_device_id device) {
    size_t size;
    opencl().clGetProgramBuildInfo(program, device, CL_PROGRAM_BUILD_LOG, size_t{0}, nullptr, &size);
    std::string text(size, '\0');
    opencl().clGetProgramBuildInfo(program, device, CL_PROGRAM_BUILD_LOG, size, text.data(), nullptr);
    return text;
}

// The options for all programs in OpenCL C
static std::string options_for(const ko_qv_opencl_handler& device) {
    return "-cl-std=CL1.2 -D samples_at_once=" + std::to_string(device.samples_at_once) + ' ';
}

cl_program opencl_program(ko_qv_opencl_handler& device, const std::string& name, const std::string& options) {
    constexpr struct {
        const char *extension, *prefix;
        bool is_source;
    } kinds[] = {{".clbin", "", false}, {".cl", "", true}, {".spir", "-x spir ", false}, {"", "", true}};
    const auto& [extension, prefix, is_source] = kinds[static_cast<int>(device.program_kind)];
    const std::string all_options = prefix + (is_source ? options_for(device) : "") + options;

    const std::lock_guard one_at_a_time(device.building);
    auto& built = device.programs[name + extension + ' ' + all_options];
    if (built) return built.get();

    const std::string code = device.program_kind == ProgramKind::embedded
                                 ? find_program(name, {ko_qv_opencl_sources, library_programs})
                                 : file(name + extension);
    OpenclOwner<cl_program, &OpenclFunctions::clReleaseProgram> program;
    if (is_source) {
        // A product and a sum that the device joins are rounded once, on the processor twice.
        const char* texts[] = {"#pragma OPENCL FP_CONTRACT OFF\n#line 1\n", code.c_str()};
        program.reset(opencl().clCreateProgramWithSource(device.context.get(), 2, texts, nullptr));
    } else {
        const auto* bytes = reinterpret_cast<const unsigned char*>(code.data());
        const size_t size = code.size();
        program.reset(opencl().clCreateProgramWithBinary(device.context.get(), 1, &device.device, &size,
                                                         &bytes, nullptr));
    }
    if (opencl().clBuildProgram.function(program.get(), 1, &device.device, all_options.c_str(), nullptr,
                                         nullptr)) {
        LOG_ERROR(tag, "Failed to build OpenCL kernel.\nBuild log:%s",
                  build_log(program.get(), device.device).c_str());
        throw Error(KO_QV_ERR_GENERAL, ("Failed to build OpenCL program " + name).c_str());
    }
    built = std::move(program);
    return built.get();
}
