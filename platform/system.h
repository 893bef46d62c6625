// What differs from one operating system to the next.
#pragma once
#include <array>
#include <cstdint>
#include <ctime>
#include <string>

// The folder of the configuration file, and the one that logs and dumps go to. KO_QV_SYSTEM_DIR and
// KO_QV_DUMP_DIR name others; they are read at every call.
std::string system_folder();
std::string dump_folder();

int64_t microseconds();   // since some fixed moment
// As strftime formats it. Needs no memory: steps are still timed when that ran out.
std::array<char, 32> local_time(const char* format, time_t moment = time(nullptr));

// Loads the library, which then stays. Throws, with the system's reason, where either is missing.
void* library_function(const char* library, const char* name);

int page_size();                // in bytes
int cache_line_size();          // in bytes
int64_t largest_cache_size();   // in bytes, 0 if the system doesn't know
