#include "core/log.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <memory>
#include <utility>

#include "platform/system.h"

namespace {
struct Logger {
    LogConfig config;
    std::unique_ptr<FILE, int (*)(FILE*)> file;   // null where the host receives the lines
};
Logger* logger;   // nothing destroys it when the process ends: threads may still work then
// When this thread began to compose its picture: 1000 times the second, and the picture's number within that
// second, from 0 on
thread_local int64_t dump_time;

std::string formatted(const char* format, va_list arguments) {
    va_list again;
    va_copy(again, arguments);
    std::string text(std::max(0, vsnprintf(nullptr, 0, format, again)), '\0');
    va_end(again);
    vsnprintf(text.data(), text.size() + 1, format, arguments);
    return text;
}

std::string time_prefix() {
    return logger->config.print_time ? "[" + std::to_string(microseconds() / 1000) + "]" : "";
}

// The name in "ko_qv_err ko_qv_hdr_compose(ko_qv_hdr*, ...)::<lambda()>"
std::string_view name_of(std::string_view function) {
    size_t end = function.find('(');
    while (end != function.npos && (!end || function[end - 1] == ' '))   // "(anonymous namespace)::" of clang
        end = function.find('(', end + 1);
    function = function.substr(0, end);
    return function.substr(function.find_last_of(" :*&") + 1);
}

void send_to_host(LogLevel level, std::string line) {
    constexpr size_t longest = 999;
    const ko_qv_env& env = *logger->config.env;
    ko_qv_log_callback receiver = env.debug_cb;
    if (level <= LogLevel::info && env.info_cb) receiver = env.info_cb;
    if (level <= LogLevel::error && env.error_cb) receiver = env.error_cb;
    if (line.size() > longest) line.resize(longest);
    if (receiver) receiver(line.c_str(), nullptr);
}

// In one piece, so that lines of several threads stay whole.
void send_to_file(const std::string& text) {
    fwrite(text.data(), 1, text.size(), logger->file.get());
    fflush(logger->file.get());
}

int keep_open(FILE*) { return 0; }
}

void ko_qv_log(LogLevel level, const char* tag, const char* function, int line, const char* format, ...) try {
    if (!logger || level > logger->config.level) return;
    const LogConfig& config = logger->config;
    std::string text = time_prefix();
    if (config.print_level) text += std::string{'[', "FEWIDT"[static_cast<int>(level)], ']'};
    if (config.print_module_name || config.print_func_name || config.print_line) {
        text += '[';
        if (config.print_module_name) text += tag;
        text += ':';
        if (config.print_func_name) text += name_of(function);
        text += ':';
        if (config.print_line && line) text += std::to_string(line);
        text += "] ";
    }
    va_list arguments;
    va_start(arguments, format);
    text += formatted(format, arguments);
    va_end(arguments);
    if (!logger->file) return send_to_host(level, std::move(text));
    if (!text.ends_with('\n')) text += '\n';   // Some sentences end the line themselves.
    send_to_file(text);
} catch (const std::bad_alloc&) {   // the line is lost
}

void ko_qv_log_plain(const char* format, ...) try {
    if (!logger || logger->config.level < LogLevel::info) return;
    va_list arguments;
    va_start(arguments, format);
    const std::string text = time_prefix() + formatted(format, arguments);
    va_end(arguments);
    if (logger->file)
        send_to_file(text);
    else if (logger->config.env->info_cb)
        send_to_host(LogLevel::info, text);
} catch (const std::bad_alloc&) {
}

void log_settings(const char* tag, std::initializer_list<Setting> settings, const char* function, int line) {
    for (const auto& [name, value] : settings)
        if (const float* const real = std::get_if<float>(&value))
            ko_qv_log(LogLevel::info, tag, function, line, "  .%s = %f", name, *real);
        else
            ko_qv_log(LogLevel::info, tag, function, line, "  .%s = %d", name, std::get<int>(value));
}

bool ko_qv_log_init(const LogConfig& config) {
    if (logger) {
        LOG_ERROR("KO_QV_LOGGER", "KO_QV_LOGGER: Logger already initialized");
        return false;
    }
    auto made = std::make_unique<Logger>(Logger{config, {nullptr, fclose}});
    if (config.destination == LogDestination::file) {
        made->file.reset(fopen(config.file_name.c_str(), "w"));
        if (!made->file) {
            fprintf(stderr, "KO_QV_LOGGER: Could not open log file %s\n", config.file_name.c_str());
            return false;
        }
    } else if (config.destination == LogDestination::console) {
        made->file = {stdout, keep_open};
    } else if (config.destination != LogDestination::host) {
        return true;
    } else if (!config.env) {
        fprintf(stderr, "KO_QV_LOGGER: External logging environment isn't provided\n");
        return false;
    }
    logger = made.release();
    return true;
}

void ko_qv_log_deinit() { delete std::exchange(logger, nullptr); }

LogLevel ko_qv_log_get_level() { return logger ? logger->config.level : LogLevel::fatal; }
const char* ko_qv_log_get_dump_dir() { return logger ? logger->config.dump_folder.c_str() : nullptr; }
std::string ko_qv_log_get_timestamp() {
    if (!dump_time) ko_qv_log_update_timestamp();
    const int64_t number = dump_time % 1000;
    return local_time("%Y%m%d_%H%M%S", dump_time / 1000).data() +
           (number ? "_" + std::to_string(number + 1) : "");
}
void ko_qv_log_update_timestamp() {
    static std::atomic<int64_t> latest;
    dump_time = unused_time(latest, int64_t{1000} * time(nullptr));
}

int64_t unused_time(std::atomic<int64_t>& latest, int64_t now) {
    int64_t last = latest, next;
    do next = std::max(last + 1, now);
    while (!latest.compare_exchange_weak(last, next));
    return next;
}
