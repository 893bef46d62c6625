#pragma once
#include "core/opencl/program.h"

// NAME.clbin as the device's compiler made it, NAME.cl in OpenCL C, or NAME.spir
enum class ProgramFile { binary, source, spir };

// Builds a program from a file in the system's folder.
OpenclProgram program_from_file(ko_qv_opencl_handler& device, const std::string& name,
                                ProgramFile program_kind, const std::string& options = "");
