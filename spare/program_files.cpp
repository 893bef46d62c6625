#include "spare/program_files.h"

#include <fstream>
#include <iterator>

#include "core/error.h"
#include "core/log.h"
#include "platform/system.h"

OpenclProgram program_from_file(ko_qv_opencl_handler& device, const std::string& name,
                                ProgramFile program_kind, const std::string& options) {
    constexpr const char* extensions[] = {".clbin", ".cl", ".spir"};
    const std::string path = system_folder() + '/' + name + extensions[static_cast<int>(program_kind)];
    std::ifstream file(path, std::ios::binary);
    if (!file) throw Error(KO_QV_ERR_GENERAL, ("Could not open a file: " + path + "!").c_str());
    LOG_DEBUG("KO_QV_OPENCL_UTILS", "Read OCL program from file %s", path.c_str());
    const std::string code{std::istreambuf_iterator<char>(file), {}};
    if (program_kind == ProgramFile::source) return program_from_source(device, name, code.c_str(), options);

    const auto* bytes = reinterpret_cast<const unsigned char*>(code.data());
    const size_t size = code.size();
    OpenclProgram program(
        opencl().clCreateProgramWithBinary(device.context.get(), 1, &device.device, &size, &bytes, nullptr));
    build_program(device, program.get(), name,
                  (program_kind == ProgramFile::spir ? "-x spir " : "") + options);
    return program;
}
