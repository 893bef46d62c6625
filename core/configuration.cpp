#include "core/configuration.h"

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "platform/system.h"

namespace {
bool step_timing, vhdr_trace;
uint32_t dump_mask;

bool is_on(const char* value) { return !strncmp(value, "on", 2); }

void apply(const char* key, const char* value, Configuration& configuration) {
    LogConfig& log = configuration.log;
    const struct {
        const char* key;
        bool& target;
    } switches[] = {
        {"timestamp", step_timing},
        {"print_level", log.print_level},
        {"print_time", log.print_time},
        {"print_module_name", log.print_module_name},
        {"print_func_name", log.print_func_name},
        {"print_line", log.print_line},
        {"print_vhdr_compose", vhdr_trace},
        {"ocl_kernel_profile", configuration.ocl_kernel_profile},
    };
    for (const auto& s : switches)
        if (!strcmp(key, s.key)) s.target = is_on(value);

    int number;
    if (!strcmp(key, "dump")) sscanf(value, "%x", &dump_mask);
    if (!strcmp(key, "filename") && *value) log.file_name = value;
    if (!strcmp(key, "dirname") && *value) log.dump_folder = value;
    if (!strcmp(key, "log_dest") && sscanf(value, "%d", &number) == 1)
        log.destination = static_cast<LogDestination>(number);
    if (!strcmp(key, "log_level") && sscanf(value, "%d", &number) == 1)
        log.level = static_cast<LogLevel>(number);
}
}

Configuration ko_qv_read_config(const ko_qv_env* env) {
    Configuration configuration;
    configuration.log.env = env;
    configuration.log.dump_folder = dump_folder();
    configuration.log.file_name = dump_folder() + "/qv.log";

    constexpr int most_bytes = 1 << 16;
    const std::string path = system_folder() + "/qv.cfg";
    std::error_code error;   // Pipes and devices may never end.
    if (!std::filesystem::is_regular_file(path, error) ||
        std::filesystem::file_size(path, error) > most_bytes)
        return configuration;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
        const bool has_sign = line.find('=', 1) != line.npos;   // behind a key
        char* rest;
        const char* const key = strtok_r(line.data(), "=\r", &rest);
        const char* const value = strtok_r(nullptr, "=\r", &rest);
        if (key && has_sign) apply(key, value ? value : "", configuration);
    }
    return configuration;
}

bool ko_qv_log_timestamp_enabled() { return step_timing; }
uint32_t ko_qv_log_get_dump_mask() { return dump_mask; }
bool ko_qv_log_vhdr_compose_enabled() { return vhdr_trace; }
void clear_switches() { step_timing = vhdr_trace = false, dump_mask = 0; }
