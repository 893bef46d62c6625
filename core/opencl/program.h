#pragma once
#include "core/opencl/device.h"

// Made by the build of all .cl files, which are named after their paths, as "engines/merge/deghost".
extern const ko_qv_opencl_source library_programs[];

// The host's program of this name, or the library's, built by the first call for these options
cl_program opencl_program(ko_qv_opencl_handler& device, const std::string& name, const std::string& options);

// The text of the first one with this name, in small or capital letters. A list may be null.
const char* find_program(const std::string& name, std::initializer_list<const ko_qv_opencl_source*> lists);

// `name` is for errors. What the device's compiler has to say is logged.
OpenclProgram program_from_source(ko_qv_opencl_handler& device, const std::string& name, const char* text,
                                  const std::string& options);
void build_program(const ko_qv_opencl_handler& device, cl_program program, const std::string& name,
                   const std::string& options);
