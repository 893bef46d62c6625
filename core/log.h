// The process has one logger, made by ko_qv_init. Without one, or without memory, lines are dropped.
//     LOG_ERROR("KO_QV_FRAME", "Unsupported frame format (%d)!", format);
#pragma once
#include <atomic>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <variant>

#include "include/ko_qv.h"

enum class LogLevel { fatal, error, warning, info, debug, trace };

#define LOG_ERROR(tag, ...) KO_QV_LOG(LogLevel::error, tag, __VA_ARGS__)
#define LOG_WARNING(tag, ...) KO_QV_LOG(LogLevel::warning, tag, __VA_ARGS__)
#define LOG_INFO(tag, ...) KO_QV_LOG(LogLevel::info, tag, __VA_ARGS__)
#define LOG_DEBUG(tag, ...) KO_QV_LOG(LogLevel::debug, tag, __VA_ARGS__)
#define LOG_TRACE(tag, ...) KO_QV_LOG(LogLevel::trace, tag, __VA_ARGS__)
#define KO_QV_LOG(level, tag, ...) ko_qv_log(level, tag, __PRETTY_FUNCTION__, __LINE__, __VA_ARGS__)

// `function` is a name, or what the compiler says of a function: in a lambda, that tells where it stands.
// `line` is 0 where nobody knows it.
[[gnu::format(printf, 5, 6)]] void ko_qv_log(LogLevel level, const char* tag, const char* function, int line,
                                             const char* format, ...);
// Without tag and level, where the log level is at least `info`. The caller ends the line.
[[gnu::format(printf, 1, 2)]] void ko_qv_log_plain(const char* format, ...);

struct Setting {
    const char* name;
    std::variant<int, float> value;
};
// A line for each: "  .name = value"
void log_settings(const char* tag, std::initializer_list<Setting> settings,
                  const char* function = __builtin_FUNCTION(), int line = __builtin_LINE());

enum class LogDestination { file, console, host };   // others have no logger

struct LogConfig {
    LogDestination destination = LogDestination::host;
    const ko_qv_env* env = nullptr;
    std::string file_name, dump_folder;
    LogLevel level = LogLevel::info;
    bool print_level = true;
    bool print_time = false;   // in milliseconds
    bool print_module_name = true;
    bool print_func_name = false;
    bool print_line = false;
};

// Reports its own failures on standard error. An existing logger stays as it is.
bool ko_qv_log_init(const LogConfig& config);
void ko_qv_log_deinit();

LogLevel ko_qv_log_get_level();

// Where dumps go. Null without a logger: nothing is dumped.
const char* ko_qv_log_get_dump_dir();
// The time that their names carry: when this thread began to compose its picture. Further pictures of the
// same second are numbered, as in 20240131_235959_2. Threads that help with a loop don't know that time, so
// they write no dumps.
std::string ko_qv_log_get_timestamp();
void ko_qv_log_update_timestamp();   // for the next picture
// A time that no caller has been given yet: `now`, or as soon after it as there is one. `latest` holds the
// one that was given last.
int64_t unused_time(std::atomic<int64_t>& latest, int64_t now);
