#include "platform/system.h"

#include <dlfcn.h>
#include <pthread.h>
#include <sys/auxv.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <mutex>
#include <stdexcept>

// Whoever starts a host that has more rights than they (set-user-ID) must not tell it which files to write.
static std::string folder(const char* variable, const char* otherwise) {
    const char* const chosen = secure_getenv(variable);
    return chosen && *chosen ? chosen : otherwise;
}
static constexpr char system_files[] = "/etc/ko_qv";
std::string system_folder() { return folder("KO_QV_SYSTEM_DIR", system_files); }
// Nor may a link in their current folder tell it.
std::string dump_folder() { return folder("KO_QV_DUMP_DIR", getauxval(AT_SECURE) ? system_files : "."); }

int64_t microseconds() {
    using namespace std::chrono;
    return duration_cast<std::chrono::microseconds>(steady_clock::now().time_since_epoch()).count();
}

// The C library reads the time zone under a lock that stays locked in a child process (fork), if another
// thread held it. So forks wait until nobody is there.
static std::mutex reading_time_zone;
[[maybe_unused]] static const int at_fork = pthread_atfork(
    [] { reading_time_zone.lock(); }, [] { reading_time_zone.unlock(); }, [] { reading_time_zone.unlock(); });

std::array<char, 32> local_time(const char* format, time_t moment) {
    const std::lock_guard lock(reading_time_zone);
    tm parts;
    std::array<char, 32> text{};
    if (localtime_r(&moment, &parts)) strftime(text.data(), text.size(), format, &parts);
    return text;
}

void* library_function(const char* library, const char* name) {
    void* const loaded = dlopen(library, RTLD_NOW);
    void* const function = loaded ? dlsym(loaded, name) : nullptr;
    if (!function) throw std::runtime_error(dlerror());
    return function;
}

int page_size() { return static_cast<int>(sysconf(_SC_PAGESIZE)); }
int cache_line_size() { return std::max(64, static_cast<int>(sysconf(_SC_LEVEL1_DCACHE_LINESIZE))); }
int64_t largest_cache_size() {
    return std::max({0L, sysconf(_SC_LEVEL2_CACHE_SIZE), sysconf(_SC_LEVEL3_CACHE_SIZE)});
}
